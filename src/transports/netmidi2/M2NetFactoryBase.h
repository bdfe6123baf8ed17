#pragma once

#include "netmidi/NetMIDIFactoryBase.h"
#include "transports/netmidi2/M2NetDevice.h"

namespace Tr
{

// What the two families of Network MIDI 2.0 share: sessions that this computer begins, and those that peers
// do.
class M2NetFactoryBase : public NetMIDIFactoryBase
{
public:
    Tarv::ListenerList<M2NetDevice::Listener> sessionListeners;

    const char* protocolId() const override { return "midi2net"; }

    // Also: -nm2cPing DEVICE
    void handleMasterCommand (Tarv::BStringList& arguments) override;

    // For pings. Starts again at 0 after an hour.
    virtual uint32_t microseconds() const;

    // What lists show: one session for each peer.
    static Devices collectDevices();

    // Two hubs that invite each other at once get two sessions, and each would play over another one. Both
    // keep the one whose client has the larger id.
    static void endSecondSession (M2NetDevice& connected);

protected:
    M2NetFactoryBase (const Tarv::BString& factoryName, const Tarv::BString& section, ScopeMode scope,
                      const char* commandWord);

    // The lists of names that are accepted or refused without a question are the same for both.
    Tarv::BString getSettingsSection() const override { return "M2Net.Hosts"; }

    void loadSettings (Tarv::ApplicationSettings::Section&) override;
    void saveSettings (Tarv::ApplicationSettings::Section&) override;

    // Hosts and clients keep their sockets when a network comes or goes.
    void restart() override {}

    // A switch of the family's section: true or false is stored, and the default removes it. The family
    // starts anew with it. False when nothing changes.
    bool switchAndRestart (const char* key, bool value, bool defaultValue, const char* logPattern);
    bool getSwitch (const char* key, bool defaultValue) const;
};

} // namespace Tr
