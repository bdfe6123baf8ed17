#pragma once

#include "foundation/BString.h"
#include "midi/devices/DeviceManager.h"
#include "midi/ports/MidiDeviceFactory.h"
#include "platform/lock.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace Tarv
{
class ApplicationSettings;
class BIniFile;
class BXmlElement;
} // namespace Tarv

namespace Tr
{

class Device;

// MIDI ports on serial ports. Projects and commands say which serial ports, or aliases of them, have MIDI
// ports: an input and an output each. The family joins the MIDI manager when it is first asked for.
//
// Any thread may call the public operations, without a lock that a port or a listener may need.
class SerialMIDIFactory : public MidiDeviceFactory, private DeviceManager::Listener
{
public:
    static SerialMIDIFactory* instance();
    static SerialMIDIFactory* getExisting();
    ~SerialMIDIFactory() override;

    // The MIDI ports get the given name, else that of the device. True when they are there; false for null
    // and for what is deleted. Projects leave the user's ports alone, and the settings keep them.
    bool addPort (Device* device, const Tarv::BString& midiName, bool isOfUser = false);
    bool removePort (Device* device);
    Device* findDevice (const Tarv::BString& midiName) const; // Null when no MIDI port has this name.
    void removeAllPorts();                                    // but the user's

    // The user's ports. Those of the settings take the place of all others.
    void loadUserPorts (Tarv::ApplicationSettings& settings);
    void saveUserPorts (Tarv::ApplicationSettings& settings);

    // The ports of a project file take the place of all others.
    void loadSettings (const Tarv::BIniFile& file);
    bool setPorts (const Tarv::BXmlElement& element); // false when it holds no definition of ports

    int32_t typeCode() const override;
    Tarv::BString typeName (bool isInput) const override;
    std::unique_ptr<MidiDeviceBase> createPort (const MidiDeviceDescriptor& descriptor) override;

private:
    struct Definition
    {
        Device* device;
        Tarv::BString midiName; // empty: that of the device
        bool isOfUser;
    };

    template <typename Condition>
    bool removePorts (Condition&& isToRemove);
    void askForRefresh();
    void enumerate (bool isInput, Descriptors& list) override;

    void listChanged (DeviceManager&) override;
    void deviceChanged (Device& device) override;
    void aliasesChanged (DeviceManager&) override;

    mutable Mutex definitionsLock; // Held only to read or change them.
    std::vector<Definition> definitions GUARDED_BY (definitionsLock);
};

} // namespace Tr
