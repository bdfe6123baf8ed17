#pragma once

#include "foundation/BString.h"
#include "platform/lock.h"

#include <thread>

namespace juce
{
class WebInputStream;
}

namespace Tarv
{

// Downloads the text behind a web address in the background. One read at a time.
//
// The listener is called on a thread "BUrlReader" that nobody else waits for; a listener may delete its
// reader there. Elsewhere the destructor breaks a download off and waits until that has happened, which may
// take seconds during a name lookup.
class BUrlReader
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;
        virtual void onUrlRead (const BString& url, const BString& text) = 0;
        virtual void onUrlError (const BString& url, const BString& error) = 0;
    };

    explicit BUrlReader (Listener*);
    ~BUrlReader();

    BUrlReader (const BUrlReader&) = delete;
    BUrlReader& operator= (const BUrlReader&) = delete;

    // To be set before a read: the reader deletes itself after the report.
    bool deleteWhenDone = false;

    // Returns at once, always true. During a read only the last one that was asked for follows.
    bool read (const BString& url, int timeoutMilliseconds = 5000);

private:
    struct Result;

    void readAll();
    Result download (BString url, int timeout);
    Result request (const BString& url, int timeout);

    Listener* const listener;

    Mutex lock;
    Condition readEnded;
    BString requestedUrl GUARDED_BY (lock);
    int requestedTimeout GUARDED_BY (lock) = 5000;
    bool isRequested GUARDED_BY (lock) = false; // A read that has not begun.
    bool isReading GUARDED_BY (lock) = false;   // There is a thread for it.
    juce::WebInputStream* activeStream GUARDED_BY (lock) = nullptr;
    bool isCancelled GUARDED_BY (lock) = false;
    std::thread::id readingThread GUARDED_BY (lock); // Of the read under way.
    bool* isDeleted GUARDED_BY (lock) = nullptr; // Tells that read when its listener has deleted the reader.
};

// Where a reply sends the reader that asked for `url`. Empty when it may not go there: only web addresses
// count, and after "https://" only those that are as safe.
BString resolveRedirect (const BString& url, const BString& location);

} // namespace Tarv
