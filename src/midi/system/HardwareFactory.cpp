#include "midi/system/HardwareFactory.h"

#include "foundation/ErrorMessageCallback.h"
#include "foundation/Singleton.h"
#include "foundation/Utf8.h"
#include "midi/ports/MidiManager.h"
#include "midi/ports/PortNames.h"
#include "midi/ports/TypeCodes.h"
#include "platform/lock.h"

namespace Tr
{

using platform::MidiPort;
using Tarv::BString;

static constinit Tarv::Singleton<HardwareFactory> theFactory{ "HardwareFactory" };

HardwareFactory* HardwareFactory::instance()
{
    return theFactory.get();
}

HardwareFactory::HardwareFactory()
{
    platform::setMidiDevicesChanged (
        [this]
        {
            const bool isAtJackServer = platform::isAtJackServer();
            if (wasAtJackServer.exchange (isAtJackServer) && ! isAtJackServer)
                Tarv::logInfo (
                    "The JACK server has ended. Its instruments and programs are gone until it runs again.");
            portsChanged();
            if (auto* manager = MidiManager::getExisting())
                manager->scheduleRefresh (20);
        });
}

HardwareFactory::~HardwareFactory()
{
    platform::setMidiDevicesChanged (nullptr);
    theFactory.deleted (this);
    leaveManager();
}

int32_t HardwareFactory::typeCode() const
{
    return TypeCode::MIDI;
}

BString HardwareFactory::typeName (bool isInput) const
{
    return isInput ? "MIDI Input" : "MIDI Output";
}

void HardwareFactory::enumerate (bool isInput, Descriptors& list)
{
    list.clear();
    int index = 0;
    if (platform::isAtJackServer()) // the first devices may be found before the system reports them
        wasAtJackServer = true;
    for (const auto& device : platform::listMidiDevices (isInput))
        // Some programs have names in Latin-1. Settings and commands only know UTF-8.
        if (const auto text = Tarv::latin1ToUtf8 (device.name), name = stripNumberPrefix (text.trim());
            ! name.isEmpty())
            list.add (new MidiDeviceDescriptor (this, isInput, index++, name, {}, device.id));
}

// The second device with a name was called "NAME (2)" in the former names too.
BString HardwareFactory::findByFormerName (bool isInput, const BString& name)
{
    const Lock hold (lock);
    refreshDescriptors();
    for (const auto* port : isInput ? inputs : outputs)
    {
        const auto number = port->instance <= 1 ? BString() : BString::format (" (%d)", port->instance);
        if (const auto plain = name.withoutSuffix (number);
            (number.isEmpty() || plain != name)
            && platform::isFormerDeviceName (port->interfaceId.c_str(), plain.c_str()))
            return port->displayName();
    }
    return {};
}

std::shared_ptr<MidiPort> HardwareFactory::openPort (const MidiDeviceDescriptor& descriptor, BString& error)
{
    std::string reason;
    std::shared_ptr<MidiPort> port =
        MidiPort::connect (descriptor.isInput ? MidiPort::Direction::receiving : MidiPort::Direction::sending,
                           descriptor.interfaceId.c_str(), reason);
    if (port == nullptr)
        error = BString::format ("Cannot open MIDI %s device \"%s\":\r\n%s",
                                 descriptor.isInput ? "input" : "output", descriptor.displayName().c_str(),
                                 reason.c_str());
    return port;
}

} // namespace Tr
