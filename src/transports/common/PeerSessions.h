#pragma once

#include "netmidi/NetMIDIFactoryBase.h"

#include <functional>

// A peer can have two sessions of one protocol: one that it began, and one that this computer did. They stand
// in two families.
namespace Tr
{

// The session of that family that talks to the same peer from the same endpoint of this computer; null when
// there is none.
NetMIDIFactoryBase::Device findSessionOfPeer (const NetMIDIFactoryBase& family,
                                              const NetMIDIDeviceBase& session);

// How far a session has got, as far as lists need it.
struct SessionProgress
{
    int state = 0; // 0 for none; the further, the higher
    bool isEnding = false;
    bool isIncoming = false;
    int64_t lastSeen = 0;
};

// What lists show: one session for each peer, the one that is further on. Both stay while they are equally
// far, and devices that the user added always do.
NetMIDIFactoryBase::Devices
collectDevices (const NetMIDIFactoryBase& clients, const NetMIDIFactoryBase& hosts,
                const std::function<SessionProgress (const NetMIDIDeviceBase&)>& progressOf);

// The page of a box that serves one; empty without an address.
Tarv::BString makeWebPageURL (const NetMIDIDeviceIdentity& box);

} // namespace Tr
