#include "midi/serial/SerialPortManagerFactory.h"

#include "foundation/ApplicationSettings.h"
#include "foundation/BStringList.h"
#include "foundation/ErrorMessageCallback.h"
#include "midi/ports/TypeCodes.h"
#include "midi/serial/CommandParameters.h"
#include "midi/serial/SerialPort.h"
#include "midi/serial/SerialPortManager.h"

#include <algorithm>
#include <initializer_list>

namespace Tr
{

using Tarv::BString;
using Tarv::logError;

std::unique_ptr<DeviceManager> SerialPortManagerFactory::createManager()
{
    return std::make_unique<SerialPortManager>();
}

void SerialPortManagerFactory::handleMasterCommand (Tarv::BStringList& arguments)
{
    const auto isOneOf = [] (const BString& argument, std::initializer_list<const char*> words) {
        return std::any_of (words.begin(), words.end(),
                            [&] (auto* word) { return argument.isOption (word); });
    };

    auto* const ports = SerialPortManager::instance();
    if (ports == nullptr)
        return;
    bool isSaveNeeded = false;
    auto& list = arguments.list;
    for (int i = 0; i < list.size();)
    {
        const auto command = list[i];
        const bool isAssign = isOneOf (command, { "assignSerialPortAlias", "assignSerialAlias" });
        const bool isDeleteAlias = isOneOf (command, { "delSerialPortAlias", "deleteSerialPortAlias",
                                                       "delSerialAlias", "deleteSerialAlias" });
        const bool isDelete = isDeleteAlias
                              || isOneOf (command, { "delSerialPortDevice", "deleteSerialPortDevice",
                                                     "delSerialDevice", "deleteSerialDevice" });
        if (! isAssign && ! isDelete && ! command.isOption ("setSerialPortBaudrate"))
        {
            ++i;
            continue;
        }

        const auto parameters = takeParameters (arguments, i, isDelete ? 1 : 2);
        isSaveNeeded |= parameters && (isAssign || isDelete);
        if (isAssign && parameters)
            assignAlias (*ports, parameters->front().trim(), parameters->back().trim());
        else if (isAssign)
            logError ("The assignSerialPortAlias command requires two parameters: <Alias> <Device>");
        else if (isDelete && parameters)
            destroyDevice (*ports, parameters->front().trim(), isDeleteAlias);
        else if (isDelete)
            logError ("The %s command requires one parameter with the alias or device name to remove",
                      command.c_str());
        else if (parameters)
            setBaudRate (*ports, parameters->front().trim(), parameters->back());
        else
            logError ("The serialPortSetBaudrate command requires two parameters: <SerialPort> <baudrate>");
    }
    if (isSaveNeeded)
        list.add ("KSMaster_internal_SaveAliases");
}

void SerialPortManagerFactory::assignAlias (DeviceManager& ports, const BString& name, const BString& device)
{
    auto* const alias = ports.findDeviceFuzzy (name, true);
    if (alias == nullptr)
    {
        logError ("Serial Port Alias (assignable) does not exist: %s", name.c_str());
        return;
    }

    const bool isForGood = device == "(none persistent)";
    Device* target = nullptr;
    if (! isForGood && ! device.isEmpty() && device != "(none)" && device != "-noop")
    {
        auto* const found = ports.findDeviceFuzzy (device);
        target = found == nullptr ? nullptr : found->resolve();
        if (target == nullptr)
        {
            logError ("Device does not exist: %s", device.c_str());
            return;
        }
    }
    const DeviceManager::Update update (ports);
    if (alias->setTarget (target))
        alias->setFlag (Device::noPersistentDevice, isForGood);
}

void SerialPortManagerFactory::destroyDevice (DeviceManager& ports, const BString& name, bool isAlias)
{
    auto* const device = ports.findDeviceFuzzy (name, isAlias);
    if (device == nullptr)
        logError ("Device/Alias to be deleted does not exist: %s", name.c_str());
    else if (device->destroy())
        return;
    else if (isAvailable (device->getState()))
        logError ("Device '%s' is not unplugged and cannot be deleted.", name.c_str());
    else
        logError ("Device '%s' is pending and cannot be deleted.", name.c_str());
}

void SerialPortManagerFactory::setBaudRate (DeviceManager& ports, const BString& port, const BString& rate)
{
    if (port.isEmpty())
    {
        logError ("The serialPortSetBaudrate command requires a serial port name as first parameter");
        return;
    }
    SerialConfig config;
    if (! rate.scanIntAt (&config.baudRate, 0))
    {
        logError ("The serialPortSetBaudrate command requires a number as second parameter");
        return;
    }
    if (auto* device = ports.findDeviceFuzzy (port))
        static_cast<SerialPort*> (device)->setConfig (config);
    else
        logError ("The serialPortSetBaudrate(%s, %d) command failed", port.c_str(), config.baudRate);
}

// The settings keep the lines of the ports; a project may keep those of aliases.
void SerialPortManagerFactory::onSaveSettings (Tarv::ApplicationSettings& settings)
{
    for (const auto& manager : DeviceTypes::instance()->getManagers())
    {
        for (auto* device : manager->getDevices())
            device->setFlag (Device::configIsSaved,
                             manager->typeCode == TypeCode::SerP && ! device->isAlias(), false);
        settings.getSection (manager->configSection())->replaceAll (manager->saveAliasConfig());
    }
}

} // namespace Tr
