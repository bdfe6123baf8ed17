#pragma once

namespace Tarv
{

class BString;

// Levels of messages: 1 error, 2 warning, 3 information, 4 debug.
//
// Patterns are those of printf. Never use a text from outside the program as a pattern: insert it with "%s",
// or pass it as a BString, which is logged unchanged.

// For the user and the log. Every registered receiver gets these messages.
[[gnu::format (printf, 1, 2)]] void logError (const char* pattern, ...);
[[gnu::format (printf, 1, 2)]] void logWarning (const char* pattern, ...);
[[gnu::format (printf, 1, 2)]] void logInfo (const char* pattern, ...);
[[gnu::format (printf, 1, 2)]] void logDebug (const char* pattern, ...);
void logError (const BString& text);
void logWarning (const BString& text);
void logInfo (const BString& text);
void logDebug (const BString& text);

// For developers. Here, level 2 means an error. If there are receivers, they get errors as messages of level
// 1, and other texts are dropped. Without receivers, all texts go to standard error.
void debugOutput (int level, const char* text);
[[gnu::format (printf, 2, 3)]] void debugPrintf (int level, const char* pattern, ...);
void debugPrintf (int level, const BString& text);

// The system's text for one of its error numbers, without a line end.
BString systemErrorText (int code);

// A receiver of messages. It can be called on any thread, and on several at once. The most derived destructor
// of a registered receiver must call removeGlobal.
class ErrorMessageCallback
{
public:
    ErrorMessageCallback() = default;
    virtual ~ErrorMessageCallback();

    ErrorMessageCallback (const ErrorMessageCallback&) = delete;
    ErrorMessageCallback& operator= (const ErrorMessageCallback&) = delete;

    virtual void onMessage (int level, const BString& text) = 0;

    // These receivers get all messages, in the order in which they were added. Adding one twice has no
    // effect. removeGlobal waits for calls on other threads, so hold no lock that onMessage takes.
    static void addGlobal (ErrorMessageCallback* callback);
    static void removeGlobal (ErrorMessageCallback* callback);
    static void broadcast (int level, const BString& text);

    // Messages for this receiver only.
    [[gnu::format (printf, 2, 3)]] void error (const char* pattern, ...);
    [[gnu::format (printf, 2, 3)]] void warning (const char* pattern, ...);
    [[gnu::format (printf, 2, 3)]] void info (const char* pattern, ...);
    void error (const BString& text);
    void warning (const BString& text);
    void info (const BString& text);
};

} // namespace Tarv
