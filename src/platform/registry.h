#pragma once

#include <optional>
#include <string>
#include <vector>

// The system's registry: texts in a tree of keys, a path of keys being separated by "\". A system
// without one has no keys.
namespace platform
{

enum RegistryRoot
{
    HKEY_LOCAL_MACHINE = 1,
    HKEY_CURRENT_USER
};

// A missing or unreadable key is the same as a missing value.
std::optional<std::string> registryText (RegistryRoot root, const std::string& key, const std::string& name);

// In the system's order; empty when the key is missing.
std::vector<std::string> registrySubkeys (RegistryRoot root, const std::string& key);

// True when no such value is left.
bool registryRemove (RegistryRoot root, const std::string& key, const std::string& name);

} // namespace platform
