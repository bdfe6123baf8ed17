#include "netmidi/mixer/MixerDiscovery.h"

#include "foundation/CompareText.h"
#include "foundation/Utf8.h"

#include <algorithm>
#include <string_view>

namespace Tr::MixerDiscovery
{

std::optional<Answer> readAnswer (const uint8_t* data, int length, uint16_t sourcePort)
{
    const auto isBlank = [] (uint8_t byte) { return Tarv::isBlank (static_cast<char> (byte)); };
    const auto* end = std::find (data, data + length, 0);
    const auto* const first = std::find_if_not (data, end, isBlank);
    while (end != first && isBlank (end[-1]))
        --end;
    const auto size = static_cast<int> (end - first);
    const auto name = Tarv::cleanUtf8 (first, size);
    const bool isPrintable = std::none_of (first, end, [] (uint8_t byte) { return byte < 32; });
    if (! isPrintable || size < 2 || size > 128 || name.view().ends_with ("Find"))
        return {};

    if (sourcePort != udpPort)
        return Answer{ name, sourcePort };
    return Answer{ name, name.indexOf ("Surface") >= 0 ? surfacePort : mixerPort };
}

} // namespace Tr::MixerDiscovery
