#include "platform/linux/system/serial_names.h"

#include "platform/lock.h"

#include <charconv>

namespace platform
{

std::optional<std::string> toPortName (std::string_view fileName)
{
    constexpr int portsOfKind = 32;
    int first = 1;
    for (const std::string_view kind : { "ttyS", "ttyUSB", "ttyACM" })
    {
        if (fileName.starts_with (kind))
        {
            const auto digits = fileName.substr (kind.size());
            unsigned number = 0;
            const auto [end, error] = std::from_chars (digits.data(), digits.data() + digits.size(), number);
            if (error == std::errc() && end == digits.data() + digits.size() && number < portsOfKind)
                return "COM" + std::to_string (first + static_cast<int> (number));
        }
        first += portsOfKind;
    }
    return {};
}

namespace
{
Mutex folderLock;

std::string& storedFolder() REQUIRES (folderLock)
{
    static auto& folder = *new std::string ("/dev");
    return folder;
}
} // namespace

std::string serialFolder()
{
    const Lock hold (folderLock);
    return storedFolder();
}

void chooseSerialFolder (const std::string& path)
{
    const Lock hold (folderLock);
    storedFolder() = path;
}

} // namespace platform
