#include "app/tray/NoticeText.h"

#include "foundation/Utf8.h"

#include <string>
#include <string_view>

namespace Tr
{

using Tarv::BString;

static constexpr int64_t lifeTime = 10000;
static constexpr int longestText = 255;

NoticeText::NoticeText (int majorVersion, int minorVersion) :
    standsAlone (majorVersion > 6 || (majorVersion == 6 && minorVersion >= 3))
{
}

std::optional<BString> NoticeText::add (const BString& text, const BString& key, int64_t milliseconds)
{
    if (standsAlone && text.isEmpty() && ! key.isEmpty())
        return {};
    if ((standsAlone && ! isPending) || milliseconds >= expiry)
        lines = {};
    if (! key.isEmpty())
        removeLines (key);

    const auto added = text.trim();
    if (added.isEmpty() && key.isEmpty())
        lines = {};
    else if (! added.isEmpty())
        lines = lines.isEmpty() ? added : lines + "\n" + added;
    lines = lines.trim();
    expiry = milliseconds + lifeTime;
    isPending = true;
    return cutToUnits (lines, longestText);
}

void NoticeText::removeLines (const BString& key)
{
    std::string kept;
    for (auto rest = lines.view(); ! rest.empty();)
    {
        const auto line = rest.substr (0, rest.find ('\n'));
        rest.remove_prefix (std::min (rest.size(), line.size() + 1));
        if (line.find (key.view()) == std::string_view::npos)
            kept.append (kept.empty() ? "" : "\n").append (line);
    }
    lines = kept;
}

BString cutToUnits (const BString& text, int units)
{
    const auto* bytes = reinterpret_cast<const uint8_t*> (text.c_str());
    int place = 0;
    while (place < text.length())
    {
        uint32_t character = 0;
        const int size = Tarv::utf8Decode (bytes + place, text.length() - place, &character);
        units -= character > 0xFFFF ? 2 : 1;
        if (size == 0 || units < 0)
            break;
        place += size;
    }
    return Tarv::cutUtf8 (text, place);
}

} // namespace Tr
