#include "foundation/juce/BUrlReader.h"

#include "foundation/BThread.h"
#include "platform/lock.h"
#include "platform/system.h"

#include <algorithm>
#include <juce_core/juce_core.h>
#include <string>
#include <utility>

namespace Tarv
{

struct BUrlReader::Result
{
    bool isGood = false;
    int status = 0; // 0: no answer
    BString text;
    BString redirect; // the address to which the answer redirects
};

BUrlReader::BUrlReader (Listener* urlListener) : listener (urlListener) {}

BUrlReader::~BUrlReader()
{
    Lock hold (lock);
    if (readingThread == std::this_thread::get_id())
    {
        *isDeleted = true;
        return;
    }
    isCancelled = true;
    if (activeStream != nullptr)
        activeStream->cancel();
    readEnded.wait (hold, [this]() REQUIRES (lock) { return ! isReading; });
}

bool BUrlReader::read (const BString& url, int timeoutMilliseconds)
{
    {
        const Lock hold (lock);
        requestedUrl = url;
        requestedTimeout = timeoutMilliseconds;
        isRequested = true;
        if (std::exchange (isReading, true))
            return true;
    }
    // The reader may be deleted from here on.
    if (! runDetached ("BUrlReader", [this] { readAll(); }))
        readAll();
    return true;
}

void BUrlReader::readAll()
{
    platform::blockSignals(); // a signal that interrupts a web stream puts it into an endless loop

    bool wasDeleted = false;
    Lock hold (lock);
    readingThread = std::this_thread::get_id();
    isDeleted = &wasDeleted;
    while (std::exchange (isRequested, false) && ! isCancelled)
    {
        const auto url = requestedUrl;
        const int timeout = requestedTimeout;
        hold.unlock();

        const auto result = download (url, timeout);

        hold.lock();
        auto* const called = isCancelled ? nullptr : listener;
        hold.unlock();
        if (called != nullptr && result.isGood)
            called->onUrlRead (url, result.text);
        else if (called != nullptr)
            called->onUrlError (url, result.status > 0
                                         ? BString::format ("download error (status %d)", result.status)
                                         : BString ("download error"));
        if (wasDeleted)
            return;
        hold.lock();
    }
    readingThread = {};
    isReading = false;
    const bool mustDelete = deleteWhenDone && ! isCancelled;
    readEnded.notify_all();
    hold.unlock();
    if (mustDelete)
        delete this;
}

BUrlReader::Result BUrlReader::download (BString url, int timeout)
{
    Result result;
    for (int redirects = 0; redirects <= 5; ++redirects)
    {
        result = request (url, timeout);
        if (result.redirect.isEmpty())
            break;
        url = result.redirect;
    }
    return result;
}

// JUCE loads this library by one of these names, and crashes without it. It would also crash if the library
// were unloaded during a download at the end of the program.
static bool keepLibcurl()
{
    static auto& neverClosed = *new juce::DynamicLibrary;
    static const bool isThere = neverClosed.open ("libcurl.so") || neverClosed.open ("libcurl.so.4")
                                || neverClosed.open ("libcurl.so.3");
    return isThere;
}

BUrlReader::Result BUrlReader::request (const BString& url, int timeout)
{
    if (resolveRedirect (url, url).isEmpty() || ! keepLibcurl())
        return {};
    juce::WebInputStream stream (juce::URL::createWithoutParsing (juce::String::fromUTF8 (url.c_str())),
                                 false);
    stream.withConnectionTimeout (timeout).withNumRedirectsToFollow (0);
    {
        const Lock hold (lock);
        if (isCancelled)
            return {};
        activeStream = &stream;
    }

    Result result;
    stream.connect (nullptr); // its result says nothing, so check the status
    result.status = stream.getStatusCode();
    if (result.status == 200)
    {
        result.text = stream.readEntireStreamAsString().toRawUTF8();
        result.isGood = ! stream.isError(); // the connection may have been lost meanwhile
    }
    for (const int redirect : { 301, 302, 303, 307, 308 })
        if (result.status == redirect)
            result.redirect = resolveRedirect (url, stream.getResponseHeaders()["Location"].toRawUTF8());

    const Lock hold (lock);
    activeStream = nullptr;
    return result;
}

BString resolveRedirect (const BString& url, const BString& location)
{
    const std::string from = url.c_str();
    std::string to = location.trim().c_str();
    to = to.substr (0, to.find ('#'));

    const auto schemeEnd = from.find ("://");
    const auto hostEnd = std::min (from.find_first_of ("/?#", schemeEnd + 3), from.size());
    const auto pathEnd = std::min (from.find_first_of ("?#", hostEnd), from.size());
    if (schemeEnd == std::string::npos || to.empty())
        return {};

    const auto colon = to.find (':');
    if (colon == std::string::npos || colon > to.find_first_of ("/?"))
    {
        if (to.starts_with ("//"))
            to = from.substr (0, schemeEnd + 1) + to;
        else if (to[0] == '/')
            to = from.substr (0, hostEnd) + to;
        else if (to[0] == '?')
            to = from.substr (0, pathEnd) + to;
        else if (hostEnd == pathEnd)
            to = from.substr (0, hostEnd) + "/" + to;
        else
            to = from.substr (0, from.rfind ('/', pathEnd - 1) + 1) + to;
    }

    const BString target = to;
    const bool isSafe = target.startsWith ("https://", true);
    const bool mustBeSafe = url.startsWith ("https://", true);
    return isSafe || (! mustBeSafe && target.startsWith ("http://", true)) ? target : BString();
}

} // namespace Tarv
