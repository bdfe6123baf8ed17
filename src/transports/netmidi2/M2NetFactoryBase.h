#pragma once

#include "netmidi/NetworkProtocol.h"
#include "transports/common/SessionFamily.h"
#include "transports/netmidi2/M2NetDevice.h"

namespace Tr
{

// What the two families of Network MIDI 2.0 share: sessions that this computer begins, and those that peers
// do.
class M2NetFactoryBase : public SessionFamily
{
public:
    Tarv::ListenerList<M2NetDevice::Listener> sessionListeners;

    const char* protocolId() const override { return NetworkProtocol::midi2; }

    // Also: -nm2cPing DEVICE
    void handleMasterCommand (Tarv::BStringList& arguments) override;

    // For pings. Starts again at 0 after an hour.
    virtual uint32_t microseconds() const;

    // What lists show: one session for each peer.
    static Devices collectDevices();

    // Two hubs that invite each other at once get two sessions, and each would play over another one. Both
    // keep the one whose client has the larger id. While one stands the other one asks for no password.
    static void endSecondSession (M2NetDevice& session);

protected:
    M2NetFactoryBase (const Tarv::BString& factoryName, const Tarv::BString& section, const char* commandWord,
                      bool isOfEndpoints);

    // The lists of names that are accepted or refused without a question are the same for both.
    Tarv::BString getSettingsSection() const override { return "M2Net.Hosts"; }
};

} // namespace Tr
