#include "midi/serial/SerialMIDI_Initializer.h"

#include "foundation/ApplicationSettings.h"
#include "foundation/BStringList.h"
#include "foundation/CommandTable.h"
#include "foundation/ErrorMessageCallback.h"
#include "midi/serial/SerialMIDIFactory.h"
#include "midi/serial/SerialPort.h"
#include "midi/serial/SerialPortManager.h"
#include "platform/serial.h"

namespace Tr
{

using Tarv::BString;
using Tarv::logError;
using Tarv::logInfo;

void SerialMIDI_Initializer::handleMasterCommand (Tarv::BStringList& arguments)
{
    if (SerialPortManager::instance() == nullptr)
        return;
    Tarv::runCommands (arguments,
                       { { "addSerialMIDI", "PORT NAME", "Uses a serial port as a MIDI port",
                           [] (const Tarv::CommandCall& call) { addPort (call); },
                           "The addSerialMIDI command requires two parameters: <SerialPort> <MIDI Name>" },
                         { "delSerialMIDI", "PORT", "No longer uses a serial port as a MIDI port",
                           [] (const Tarv::CommandCall& call) { removePort (call); },
                           "The delSerialMIDI command requires one parameter: <SerialPort>" } });
}

void SerialMIDI_Initializer::settingsLoading (Tarv::ApplicationSettings& settings)
{
    if (SerialMIDIFactory::getExisting() != nullptr || settings.getSection ("SerialMIDI")->has ("Ports"))
        SerialMIDIFactory::instance()->loadUserPorts (settings);
}

void SerialMIDI_Initializer::onSaveSettings (Tarv::ApplicationSettings& settings)
{
    if (auto* ports = SerialMIDIFactory::getExisting())
        ports->saveUserPorts (settings);
}

static void listSerialPorts()
{
    const auto devices = SerialPortManager::instance()->getDevices();
    logInfo ("There are %d serial ports available.", static_cast<int> (devices.size()));
    for (const auto* device : devices)
    {
        if (device->isDestroyed())
            continue;
        const auto config = static_cast<const SerialPort*> (device)->getConfig();
        const BString file (platform::serialPortFile (device->getName().c_str()));
        const auto line =
            BString::format ("Serial Port%s '%s'%s%s: %dbit/s, %d data bits, %s stop bits, parity %s",
                             device->isAlias() ? " Alias" : "", device->getName().c_str(),
                             file.isEmpty() ? "" : " ", file.c_str(), config.baudRate, config.dataBits,
                             config.stopBitsText(), BString (config.parityText()).lowerCase().c_str());
        logInfo ("%2d: %s (%s)%s%s", device->getIndex() + 1, line.c_str(),
                 toText (device->getState()).c_str(), device->hasFlag (Device::hidden) ? " hidden" : "",
                 device->isAlias() ? " alias" : "");
    }
}

void SerialMIDI_Initializer::addPort (const Tarv::CommandCall& call)
{
    const auto serialPort = call.values[0].trim(), midiName = call.values[1].trim();
    if (serialPort.isEmpty())
        return call.reportMistake ("The addSerialMIDI command requires a non-empty SerialPort parameter.");
    auto* const device = SerialPortManager::instance()->findDeviceFuzzy (serialPort);
    if (SerialMIDIFactory::instance()->addPort (device, midiName, true))
    {
        const auto* line = device->resolve();
        const auto remedy = platform::missingSerialRight (line == nullptr ? "" : line->getName().c_str());
        if (! remedy.empty())
            logError ("You may not use the serial port '%s'. Type, and restart the computer: %s",
                      serialPort.c_str(), remedy.c_str());
        logInfo ("Added SerialMIDI port '%s'%s%s", serialPort.c_str(), midiName.isEmpty() ? "" : " as ",
                 midiName.c_str());
        return;
    }
    logError ("The addSerialMIDI command failed: serial port '%s' could not be added.", serialPort.c_str());
    listSerialPorts();
}

// The user may have added the port by a link to its adapter, which vanishes when the adapter is unplugged. So
// the name of the MIDI port works too.
void SerialMIDI_Initializer::removePort (const Tarv::CommandCall& call)
{
    const auto serialPort = call.value().trim();
    auto* const ports = SerialMIDIFactory::instance();
    if (serialPort.isEmpty())
        call.reportMistake ("The delSerialMIDI command requires a non-empty SerialPort parameter.");
    else if (ports->removePort (SerialPortManager::instance()->findDeviceFuzzy (serialPort))
             || ports->removePort (ports->findDevice (serialPort)))
        logInfo ("Removed SerialMIDI port '%s'", serialPort.c_str());
    else
        logError ("The delSerialMIDI command failed: serial port '%s' could not be removed.",
                  serialPort.c_str());
}

} // namespace Tr
