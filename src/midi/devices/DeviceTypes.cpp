#include "midi/devices/DeviceTypes.h"

#include "foundation/Singleton.h"
#include "platform/lock.h"

#include <algorithm>

namespace Tr
{

static constinit Tarv::Singleton<DeviceTypes> theTypes{ "DeviceTypes" };

namespace
{

struct Factories
{
    Mutex lock;
    std::vector<DeviceTypes::Factory*> list;
};

// Never destroyed, because factories may leave after the static objects have been destroyed.
Factories& factories()
{
    static auto& all = *new Factories;
    return all;
}

} // namespace

DeviceTypes::Factory::~Factory()
{
    const Lock hold (factories().lock);
    std::erase (factories().list, this);
}

void DeviceTypes::registerFactory (Factory* factory)
{
    const Lock hold (factories().lock);
    auto& list = factories().list;
    if (std::find (list.begin(), list.end(), factory) == list.end())
        list.push_back (factory);
}

DeviceTypes* DeviceTypes::instance()
{
    return theTypes.get();
}

DeviceTypes* DeviceTypes::getExisting()
{
    return theTypes.getExisting();
}

DeviceTypes::DeviceTypes()
{
    const Lock hold (factories().lock);
    for (auto* factory : factories().list)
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
