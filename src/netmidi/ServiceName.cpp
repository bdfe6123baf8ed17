#include "netmidi/ServiceName.h"

#include "foundation/Utf8.h"

#include <algorithm>
#include <string_view>

namespace Tr
{

static constexpr int longest = 63;

// As nearly all are.
static bool isServiceName (std::string_view name)
{
    return name.size() <= longest && name.find ("  ") == std::string_view::npos
           && std::all_of (name.begin(), name.end(),
                           [] (char c)
                           {
                               return static_cast<uint8_t> (c) >= 0x20 && c != '.' && c != '*' && c != '?'
                                      && c != '^';
                           });
}

Tarv::BString toServiceName (const Tarv::BString& name)
{
    if (isServiceName (name.view()))
        return name;
    Tarv::BString text;
    const auto narrow = name.replaceAll ("  ", " ");
    for (const char c : narrow.view())
        if (static_cast<uint8_t> (c) >= 0x20)
            text += c == '.' ? '-' : c;
    return Tarv::cutUtf8 (text.replaceAll ("*?^", " "), longest);
}

} // namespace Tr
