#include "platform/registry.h"

namespace platform
{

std::optional<std::string> registryText (RegistryRoot, const std::string&, const std::string&)
{
    return {};
}

std::vector<std::string> registrySubkeys (RegistryRoot, const std::string&)
{
    return {};
}

bool registryRemove (RegistryRoot, const std::string&, const std::string&)
{
    return true;
}

} // namespace platform
