#include "midi/serial/SerialMIDI_Initializer.h"

#include "foundation/BStringList.h"
#include "foundation/ErrorMessageCallback.h"
#include "midi/serial/CommandParameters.h"
#include "midi/serial/SerialMIDIFactory.h"
#include "midi/serial/SerialPort.h"
#include "midi/serial/SerialPortManager.h"

namespace Tr
{

using Tarv::BString;
using Tarv::logError;
using Tarv::logInfo;

void SerialMIDI_Initializer::handleMasterCommand (Tarv::BStringList& arguments)
{
    if (SerialPortManager::instance() == nullptr)
        return;
    for (int i = 0; i < arguments.list.size();)
    {
        const bool isAdd = arguments.list[i].isOption ("addSerialMIDI");
        if (! isAdd && ! arguments.list[i].isOption ("delSerialMIDI"))
        {
            ++i;
            continue;
        }

        const auto parameters = takeParameters (arguments, i, isAdd ? 2 : 1);
        if (! parameters)
        {
            logError (isAdd ? "The addSerialMIDI command requires two parameters: <SerialPort> <MIDI Name>"
                            : "The delSerialMIDI command requires one parameter: <SerialPort>");
            return;
        }
        if (isAdd)
            addPort (parameters->front().trim(), parameters->back().trim());
        else
            removePort (parameters->front().trim());
    }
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
        const auto line = BString::format (
            "Serial Port%s '%s': %dbit/s, %d data bits, %s stop bits, parity %s",
            device->isAlias() ? " Alias" : "", device->getName().c_str(), config.baudRate, config.dataBits,
            config.stopBitsText(), BString (config.parityText()).lowerCase().c_str());
        logInfo ("%2d: %s (%s)%s%s", device->getIndex() + 1, line.c_str(),
                 toText (device->getState()).c_str(), device->hasFlag (Device::hidden) ? " hidden" : "",
                 device->isAlias() ? " alias" : "");
    }
}

void SerialMIDI_Initializer::addPort (const BString& serialPort, const BString& midiName)
{
    if (serialPort.isEmpty())
    {
        logError ("The addSerialMIDI command requires a non-empty SerialPort parameter.");
        return;
    }
    if (SerialMIDIFactory::instance()->addPort (SerialPortManager::instance()->findDeviceFuzzy (serialPort),
                                                midiName))
    {
        logInfo ("Added SerialMIDI port '%s'%s%s", serialPort.c_str(), midiName.isEmpty() ? "" : " as ",
                 midiName.c_str());
        return;
    }
    logError ("The addSerialMIDI command failed: serial port '%s' could not be added.", serialPort.c_str());
    listSerialPorts();
}

void SerialMIDI_Initializer::removePort (const BString& serialPort)
{
    if (serialPort.isEmpty())
        logError ("The delSerialMIDI command requires a non-empty SerialPort parameter.");
    else if (SerialMIDIFactory::instance()->removePort (
                 SerialPortManager::instance()->findDeviceFuzzy (serialPort)))
        logInfo ("Removed SerialMIDI port '%s'", serialPort.c_str());
    else
        logError ("The delSerialMIDI command failed: serial port '%s' could not be removed.",
                  serialPort.c_str());
}

} // namespace Tr
