#pragma once

#include "foundation/AutoDelete.h"
#include "foundation/ListenerList.h"
#include "midi/devices/DeviceManager.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace Tr
{

// The managers of all kinds of devices. Each is created by a factory that was registered before.
class DeviceTypes : public Tarv::AutoDelete
{
public:
    class Factory
    {
    public:
        virtual ~Factory(); // leaves the registry
        virtual std::unique_ptr<DeviceManager> createManager() = 0;
    };

    // Not owned. Factories that are registered after the first use of this class are ignored.
    static void registerFactory (Factory* factory);

    static DeviceTypes* instance();
    static DeviceTypes* getExisting();

    DeviceTypes();
    ~DeviceTypes() override;

    DeviceManager* getManager (int32_t typeCode) const; // null when there is no such kind

    // In the order of registration.
    const std::vector<std::unique_ptr<DeviceManager>>& getManagers() const { return managers; }

    // Called for changes in every manager, after that manager's own listeners.
    Tarv::ListenerList<DeviceManager::Listener> listeners;

private:
    std::vector<std::unique_ptr<DeviceManager>> managers;
};

} // namespace Tr
