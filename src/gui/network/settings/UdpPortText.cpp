#include "gui/network/settings/UdpPortText.h"

#include <charconv>

std::optional<int> parseUdpPort (const Tarv::BString& text)
{
    constexpr int lowest = 1024, highest = 65535;
    const auto digits = text.trim();
    const char* const end = digits.c_str() + digits.length();
    int port = 0;
    const auto [stop, error] = std::from_chars (digits.c_str(), end, port);
    if (error != std::errc() || stop != end || port < lowest || port > highest)
        return std::nullopt;
    return port;
}
