#include "app/update/UpdateReply.h"

#include "foundation/Json.h"

#include <algorithm>
#include <limits>

using Tarv::BString;
using Tarv::BVar;

// Reads a number, which the service writes in several ways. A floating-point number that is out of range
// counts as 0.
template <typename Number>
static Number readNumber (const BVar& value)
{
    constexpr auto limit = -static_cast<double> (std::numeric_limits<Number>::min());
    switch (value.getType())
    {
        case BVar::Int:
        case BVar::Int64:
            return static_cast<Number> (value.getInt64());
        case BVar::Bool:
            return value.toBool() ? 1 : 0;
        case BVar::Double:
        {
            const double real = value.getDouble();
            return real >= -limit && real < limit ? static_cast<Number> (real) : 0;
        }
        case BVar::String:
        {
            int64_t number = 0;
            return Tarv::parseIntChars (value.getText().c_str(), &number) ? static_cast<Number> (number) : 0;
        }
        default:
            return 0;
    }
}

static UpdateInfo readEntry (const BVar& entry)
{
    UpdateInfo update;
    update.version = entry.getMember ("version").getText();
    update.build = readNumber<int32_t> (entry.getMember ("build"));
    update.name = entry.getMember ("name").getText();
    update.url = entry.getMember ("url").getText();
    update.info = entry.getMember ("info").getText();
    update.size = std::max<int64_t> (0, readNumber<int64_t> (entry.getMember ("size")));
    return update;
}

UpdateReply readUpdateReply (const BString& text, const BString& system)
{
    UpdateReply reply;
    BVar root;
    if (Tarv::parseJSON (text, &root).code != 0 || ! root.isObject() || root.getCount() == 0)
    {
        reply.error = "the update server sent an answer that can't be read";
        reply.isUnreadable = true;
        return reply;
    }

    if (const auto& status = root.getMember ("status").getText(); ! status.equals ("OK", true))
    {
        reply.error = "the update server reports an error";
        if (! status.isEmpty() && ! (status == "error"))
            reply.error += ": " + status;
        return reply;
    }

    reply.update = readEntry (root.getMember ("downloads").getMember (system));
    reply.hasNoDownload = reply.update.version.isEmpty();
    if (reply.hasNoDownload)
        reply.error = "there is no download for " + system;
    return reply;
}

BString safeDownloadUrl (const BString& url)
{
    return url.startsWith ("https://", true) ? url : BString();
}
