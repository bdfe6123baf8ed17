#include "midi/devices/DeviceTypes.h"

#include "foundation/Singleton.h"

#include <algorithm>

namespace Tr
{

static constinit Tarv::Singleton<DeviceTypes> theTypes{ "DeviceTypes" };

// Never destroyed: factories may leave after the static objects have gone.
static std::vector<DeviceTypes::Factory*>& factories()
{
    static auto& all = *new std::vector<DeviceTypes::Factory*>;
    return all;
}

DeviceTypes::Factory::~Factory()
{
    const std::lock_guard hold (Tarv::singletonCreationLock());
    std::erase (factories(), this);
}

void DeviceTypes::registerFactory (Factory* factory)
{
    const std::lock_guard hold (Tarv::singletonCreationLock());
    if (std::find (factories().begin(), factories().end(), factory) == factories().end())
        factories().push_back (factory);
}

DeviceTypes* DeviceTypes::instance()
{
    return theTypes.get();
}

DeviceTypes* DeviceTypes::getExisting()
{
    return theTypes.getExisting();
}

DeviceTypes::DeviceTypes() // under the lock of the factories
{
    for (auto* factory : factories())
        managers.push_back (factory->createManager());
}

DeviceTypes::~DeviceTypes()
{
    theTypes.deleted (this);
}

DeviceManager* DeviceTypes::getManager (int32_t typeCode) const
{
    const auto found = std::find_if (managers.begin(), managers.end(),
                                     [&] (const auto& manager) { return manager->typeCode == typeCode; });
    return found == managers.end() ? nullptr : found->get();
}

} // namespace Tr
