#include "netmidi/mixer/MixerDiscovery.h"

#include <algorithm>

namespace Tr::MixerDiscovery
{

std::optional<Answer> readAnswer (const uint8_t* data, int length, uint16_t sourcePort)
{
    const auto name = Tarv::BString (reinterpret_cast<const char*> (data), length).trim(); // ends at a NUL
    const auto text = name.view();
    const bool isPrintable =
        std::none_of (text.begin(), text.end(), [] (char c) { return static_cast<uint8_t> (c) < 32; });
    if (! isPrintable || text.size() < 2 || text.size() > 128 || text.ends_with ("Find"))
        return {};

    if (sourcePort != udpPort)
        return Answer{ name, sourcePort };
    return Answer{ name, name.indexOf ("Surface") >= 0 ? surfacePort : mixerPort };
}

} // namespace Tr::MixerDiscovery
