#include "netmidi/ServiceName.h"

#include "foundation/Utf8.h"

#include <string>

namespace Tr
{

Tarv::BString toServiceName (const Tarv::BString& name)
{
    constexpr int longest = 63;
    std::string text;
    const auto narrow = name.replaceAll ("  ", " ");
    for (const char c : narrow.view())
        if (static_cast<uint8_t> (c) >= 0x20)
            text += c == '.' ? '-' : c;
    return Tarv::cutUtf8 (Tarv::BString (text).replaceAll ("*?^", " "), longest);
}

} // namespace Tr
