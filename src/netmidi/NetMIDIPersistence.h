#pragma once

#include "foundation/BString.h"
#include "foundation/BTimer.h"
#include "netmidi/NetMIDIDeviceBase.h"
#include "netmidi/NetMIDIFactoryBase.h"

#include <cstdint>
#include <mutex>
#include <vector>

namespace Tr
{

// Remembers the peers of one family that the user is connected to, over restarts too: connects them again
// when they are there, and accepts their invitations. A peer is forgotten when the user or the peer ended the
// connection on purpose. A member of the family, whose `lock` guards the list.
class NetMIDIPersistence : public NetMIDIFactoryBase::Listener,
                           public NetMIDIDeviceBase::Listener,
                           public Tarv::BTimer::Listener
{
public:
    // One remembered peer.
    struct Info
    {
        Info() = default;
        explicit Info (const NetMIDIDeviceBase& peer);

        Tarv::BString name; // the visible one
        bool manual = false;
        Tarv::BString instanceId; // not of manual devices
        Tarv::BString hostName;
        Tarv::BString address; // of manual devices only
        Tarv::BString localName;
        bool hasLocalName = false; // The family has a device for each local endpoint.

        // The device that stands for it now, or null. Used only while it is in the family's list.
        NetMIDIDeviceBase* device = nullptr;
    };

    explicit NetMIDIPersistence (NetMIDIFactoryBase& family);
    ~NetMIDIPersistence() override;

    // Loads the list and joins the family. The family calls it when its transport starts.
    void start();

    // For the family, with its section of the settings. Loading adds to the list. Before the start both do
    // nothing.
    void load (const Tarv::ApplicationSettings::Section& section);
    void save (Tarv::ApplicationSettings::Section& section) const;

    // These may be called with the family's lock held.
    bool isRemembered (const Info& info);
    bool remember (NetMIDIDeviceBase& device); // false when it was remembered already
    bool forget (const Info& info);
    void forgetByLocalName (const Tarv::BString& localName);
    void touchDevice (NetMIDIDeviceBase* device); // has its status shown anew

    // Connects what is there and remembered.
    void tryConnect();

    // Runs while a remembered peer is there and not connected.
    Tarv::BTimer tryConnectTimer;

    void onTimer (Tarv::BTimer* timer) override;

protected:
    // Every derived destructor calls it first: nobody calls this object afterwards.
    void shutDown();

    // Asked before an attempt, without a lock.
    virtual bool shouldAutoConnectTo (NetMIDIDeviceBase&) { return true; }

    NetMIDIFactoryBase& factory;

private:
    void factoryChanged (NetMIDIFactoryBase&) override;
    void deviceChanged (NetMIDIDeviceBase& device) override;
    void deviceConnected (NetMIDIDeviceBase& device) override;
    void deviceDisconnected (NetMIDIDeviceBase& device, bool byPeer, uint32_t reason,
                             const Tarv::BString& message) override;

    // True when the peer waits and is remembered. `retry` is set when it is remembered and doesn't wait.
    bool shouldAutoAccept (const NetMIDIDeviceBase& device, bool& retry);
    bool isRememberedAndWaits (const NetMIDIDeviceBase& device, bool& retry);

    void updateSchedule();
    void refreshLinks(); // finds the devices of the remembered peers

    // These are called with the lock held.
    Info* find (const Info& info);
    bool isMeant (const Info& stored, const Info& asked) const;
    template <typename Condition>
    bool removeIf (Condition&& condition);
    void refreshLink (Info& info);
    bool isCandidate (const Info& info) const; // There is something to connect.

    // Guarded by the family's lock.
    std::vector<Info> remembered;
    bool started = false;
    int tryConnectTicks = 0; // since the schedule began
};

} // namespace Tr
