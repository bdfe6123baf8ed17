#include "midi/serial/SerialPortManagerFactory.h"

#include "foundation/ApplicationSettings.h"
#include "foundation/BStringList.h"
#include "foundation/CommandTable.h"
#include "foundation/ErrorMessageCallback.h"
#include "midi/ports/TypeCodes.h"
#include "midi/routing/MIDIAlias.h"
#include "midi/serial/SerialPort.h"
#include "midi/serial/SerialPortManager.h"

#include <vector>

namespace Tr
{

using Tarv::BString;
using Tarv::CommandCall;
using Tarv::logError;

std::unique_ptr<DeviceManager> SerialPortManagerFactory::createManager()
{
    return std::make_unique<SerialPortManager>();
}

void SerialPortManagerFactory::handleMasterCommand (Tarv::BStringList& arguments)
{
    auto* const ports = SerialPortManager::instance();
    if (ports == nullptr)
        return;

    bool isSaveNeeded = false;
    std::vector<Tarv::Command> commands;
    for (const auto* word : { "assignSerialPortAlias", "assignSerialAlias" })
        commands.push_back (
            { word, "ALIAS PORT", commands.empty() ? "Gives a serial port an alias, which routes use" : "",
              [&] (const CommandCall& call)
              {
                  assignAlias (*ports, call.values[0].trim(), call.values[1].trim());
                  isSaveNeeded = true;
              },
              BString::format ("The %s command requires two parameters: <Alias> <Device>", word) });

    const auto addRemoval = [&] (const char* word, bool isAlias)
    {
        commands.push_back (
            { word,
              "NAME",
              {},
              [&, isAlias] (const CommandCall& call)
              {
                  destroyDevice (*ports, call.value().trim(), isAlias);
                  isSaveNeeded = true;
              },
              "The %s command requires one parameter with the alias or device name to remove" });
    };
    for (const auto* word :
         { "delSerialPortAlias", "deleteSerialPortAlias", "delSerialAlias", "deleteSerialAlias" })
        addRemoval (word, true);
    for (const auto* word :
         { "delSerialPortDevice", "deleteSerialPortDevice", "delSerialDevice", "deleteSerialDevice" })
        addRemoval (word, false);

    commands.push_back (
        { "setSerialPortBaudrate", "PORT RATE", "Sets the speed of a serial port",
          [&] (const CommandCall& call) { setBaudRate (*ports, call); },
          "The setSerialPortBaudrate command requires two parameters: <SerialPort> <baudrate>" });
    Tarv::runCommands (arguments, commands);
    if (isSaveNeeded)
        // At the front, so that no command takes it as a value.
        arguments.list.insertAt (0, "KSMaster_internal_SaveAliases");
}

void SerialPortManagerFactory::assignAlias (DeviceManager& ports, const BString& name, const BString& device)
{
    const bool isForGood = device == MIDIAlias::noPersistentDeviceText;
    const bool isWanted = ! isForGood && ! device.isEmpty() && device != "(none)" && device != "-noop";
    auto* const found = isWanted ? ports.findDeviceFuzzy (device) : nullptr;
    auto* const target = found == nullptr ? nullptr : found->resolve();
    if (isWanted && target == nullptr)
    {
        logError ("Device does not exist: %s", device.c_str());
        return;
    }
    auto* const alias =
        isWanted ? ports.findOrCreateDevice (name, true) : ports.findDevice (name, false, true);
    if (alias == nullptr)
    {
        logError ("Serial Port Alias (assignable) does not exist: %s", name.c_str());
        return;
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

void SerialPortManagerFactory::setBaudRate (DeviceManager& ports, const CommandCall& call)
{
    const auto port = call.values[0].trim();
    if (port.isEmpty())
        return call.reportMistake (
            "The setSerialPortBaudrate command requires a serial port name as first parameter");
    SerialConfig config;
    if (! call.values[1].scanIntAt (&config.baudRate, 0))
        return call.reportMistake ("The setSerialPortBaudrate command requires a number as second parameter");
    auto* const device = config.isPossible() ? ports.findDeviceFuzzy (port) : nullptr;
    if (device != nullptr)
        static_cast<SerialPort*> (device)->setConfig (config);
    else
        logError ("The setSerialPortBaudrate(%s, %d) command failed", port.c_str(), config.baudRate);
}

// The settings have the configurations of ports only. A project may also have those of aliases.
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
