#pragma once

namespace Tarv
{

class BString;

// Levels of messages: 1 error, 2 warning, 3 information, 4 debug.
//
// Patterns are those of printf. Text from outside is never a pattern: it goes through "%s", or is
// passed as a BString, which is taken as it stands.

// For the user and the log: to every registered receiver.
[[gnu::format (printf, 1, 2)]] void logError (const char* pattern, ...);
[[gnu::format (printf, 1, 2)]] void logWarning (const char* pattern, ...);
[[gnu::format (printf, 1, 2)]] void logInfo (const char* pattern, ...);
[[gnu::format (printf, 1, 2)]] void logDebug (const char* pattern, ...);
void logError (const BString& text);
void logWarning (const BString& text);
void logInfo (const BString& text);
void logDebug (const BString& text);

// For developers: a line on standard error while nobody receives messages. Level 2 means an error here, and
// goes to the receivers, as a message of level 1.
void debugOutput (int level, const char* text);
[[gnu::format (printf, 2, 3)]] void debugPrintf (int level, const char* pattern, ...);
void debugPrintf (int level, const BString& text);

// What the system says about one of its error numbers, without a line end.
BString systemErrorText (int code);

// A receiver of messages. Any thread may call it, several at once too. A registered receiver leaves with
// removeGlobal in its most derived destructor.
class ErrorMessageCallback
{
public:
    ErrorMessageCallback() = default;
    virtual ~ErrorMessageCallback();

    ErrorMessageCallback (const ErrorMessageCallback&) = delete;
    ErrorMessageCallback& operator= (const ErrorMessageCallback&) = delete;

    virtual void onMessage (int level, const BString& text) = 0;

    // The receivers of all messages, called in the order of registration. Each is in the list once.
    // Removal waits for calls on other threads, so hold no lock that onMessage takes.
    static void addGlobal (ErrorMessageCallback* callback);
    static void removeGlobal (ErrorMessageCallback* callback);
    static void broadcast (int level, const BString& text);

    // Messages for this receiver alone.
    [[gnu::format (printf, 2, 3)]] void error (const char* pattern, ...);
    [[gnu::format (printf, 2, 3)]] void warning (const char* pattern, ...);
    [[gnu::format (printf, 2, 3)]] void info (const char* pattern, ...);
    void error (const BString& text);
    void warning (const BString& text);
    void info (const BString& text);
};

} // namespace Tarv
