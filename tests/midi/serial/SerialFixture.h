#pragma once

#include "midi/devices/DeviceTypes.h"
#include "midi/serial/SerialPort.h"
#include "midi/serial/SerialPortManager.h"
#include "midi/serial/SerialPortManagerFactory.h"
#include "support/WaitFor.h"

#include <string>

namespace Tr
{

using support::waitFor;

// The serial ports, created anew for each test.
class SerialPorts
{
public:
    SerialPorts() { DeviceTypes::registerFactory (&factory); }

    ~SerialPorts() { delete DeviceTypes::getExisting(); }

    DeviceManager& operator*() const { return *SerialPortManager::instance(); }

    DeviceManager* operator->() const { return SerialPortManager::instance(); }

    SerialPort& port (const std::string& name) const
    {
        return static_cast<SerialPort&> (*(*this)->findOrCreateDevice (name, false));
    }

    SerialPort& alias (const std::string& name) const
    {
        return static_cast<SerialPort&> (*(*this)->findOrCreateDevice (name, true));
    }

    SerialPortManagerFactory factory;
};

} // namespace Tr
