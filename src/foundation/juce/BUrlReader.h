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

// Downloads the text at a web address in the background, one at a time.
//
// The listener is called on a thread "BUrlReader", and may delete its reader there. On any other thread, the
// destructor cancels the download and waits until it has ended. That may take seconds during a name lookup.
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

    // Set this before `read`. The reader then deletes itself after the listener was called.
    bool deleteWhenDone = false;

    // Always returns true. Returns at once, unless the system can't start another thread: then the download
    // runs on this one. If several addresses are requested during a download, only the last one follows.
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
    bool isRequested GUARDED_BY (lock) = false; // whether a download is requested that hasn't begun
    bool isReading GUARDED_BY (lock) = false;   // whether downloads are being made
    juce::WebInputStream* activeStream GUARDED_BY (lock) = nullptr;
    bool isCancelled GUARDED_BY (lock) = false;
    std::thread::id readingThread GUARDED_BY (lock); // the thread that makes the downloads
    bool* isDeleted GUARDED_BY (lock) = nullptr;     // set if the listener deletes the reader on that thread
};

// Returns the address to which a reply redirects the reader that asked for `url`. Returns an empty text if
// the reader may not go there: only web addresses are allowed, and after "https://" only "https://".
BString resolveRedirect (const BString& url, const BString& location);

} // namespace Tarv
