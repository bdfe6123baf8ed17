#include "foundation/ErrorMessageCallback.h"

#include "foundation/BString.h"
#include "foundation/Clock.h"
#include "foundation/ListenerList.h"
#include "platform/system.h"

#include <cstdarg>
#include <cstdio>
#include <system_error>

namespace Tarv
{

namespace
{
enum Level
{
    errorLevel = 1,
    warningLevel,
    infoLevel,
    debugLevel
};

constexpr int errorOfDebugOutput = 2;

// Never destroyed, because threads may log until the very end.
ListenerList<ErrorMessageCallback>& receivers()
{
    static auto& all = *new ListenerList<ErrorMessageCallback>;
    return all;
}

[[gnu::format (printf, 2, 0)]] void broadcastV (int level, const char* pattern, va_list arguments)
{
    if (! receivers().isEmpty())
        ErrorMessageCallback::broadcast (level, BString::formatV (pattern, arguments));
}
} // namespace

void logError (const char* pattern, ...)
{
    va_list arguments;
    va_start (arguments, pattern);
    broadcastV (errorLevel, pattern, arguments);
    va_end (arguments);
}

void logWarning (const char* pattern, ...)
{
    va_list arguments;
    va_start (arguments, pattern);
    broadcastV (warningLevel, pattern, arguments);
    va_end (arguments);
}

void logInfo (const char* pattern, ...)
{
    va_list arguments;
    va_start (arguments, pattern);
    broadcastV (infoLevel, pattern, arguments);
    va_end (arguments);
}

void logDebug (const char* pattern, ...)
{
    va_list arguments;
    va_start (arguments, pattern);
    broadcastV (debugLevel, pattern, arguments);
    va_end (arguments);
}

void logError (const BString& text)
{
    ErrorMessageCallback::broadcast (errorLevel, text);
}

void logWarning (const BString& text)
{
    ErrorMessageCallback::broadcast (warningLevel, text);
}

void logInfo (const BString& text)
{
    ErrorMessageCallback::broadcast (infoLevel, text);
}

void logDebug (const BString& text)
{
    ErrorMessageCallback::broadcast (debugLevel, text);
}

void debugOutput (int level, const char* text)
{
    const auto* prefix = level == errorOfDebugOutput ? "ERROR: " : "";
    if (receivers().isEmpty())
        std::fprintf (stderr, "%u-%016llX: %s%s\n", millisecondsSinceStart(),
                      static_cast<unsigned long long> (platform::currentThreadId()), prefix, text);
    else if (level == errorOfDebugOutput)
        ErrorMessageCallback::broadcast (errorLevel, text);
}

void debugPrintf (int level, const char* pattern, ...)
{
    va_list arguments;
    va_start (arguments, pattern);
    const auto text = BString::formatV (pattern, arguments);
    va_end (arguments);
    debugOutput (level, text.c_str());
}

void debugPrintf (int level, const BString& text)
{
    debugOutput (level, text.c_str());
}

BString systemErrorText (int code)
{
    return code == 0 ? BString ("unknown error") : BString (std::system_category().message (code));
}

ErrorMessageCallback::~ErrorMessageCallback()
{
    removeGlobal (this);
}

void ErrorMessageCallback::addGlobal (ErrorMessageCallback* callback)
{
    receivers().add (callback);
}

void ErrorMessageCallback::removeGlobal (ErrorMessageCallback* callback)
{
    receivers().remove (callback);
}

void ErrorMessageCallback::broadcast (int level, const BString& text)
{
    receivers().callOldestFirst ([&] (ErrorMessageCallback& receiver) { receiver.onMessage (level, text); });
}

void ErrorMessageCallback::error (const char* pattern, ...)
{
    va_list arguments;
    va_start (arguments, pattern);
    onMessage (errorLevel, BString::formatV (pattern, arguments));
    va_end (arguments);
}

void ErrorMessageCallback::warning (const char* pattern, ...)
{
    va_list arguments;
    va_start (arguments, pattern);
    onMessage (warningLevel, BString::formatV (pattern, arguments));
    va_end (arguments);
}

void ErrorMessageCallback::info (const char* pattern, ...)
{
    va_list arguments;
    va_start (arguments, pattern);
    onMessage (infoLevel, BString::formatV (pattern, arguments));
    va_end (arguments);
}

void ErrorMessageCallback::error (const BString& text)
{
    onMessage (errorLevel, text);
}

void ErrorMessageCallback::warning (const BString& text)
{
    onMessage (warningLevel, text);
}

void ErrorMessageCallback::info (const BString& text)
{
    onMessage (infoLevel, text);
}

} // namespace Tarv
