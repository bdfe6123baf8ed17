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

// What a newcomer shows of a session that stands.
enum class PeerProof
{
    none,
    isSure, // If he says that he is its peer, he is believed soon.
    isPeer  // He is its peer, whatever he calls himself.
};

// Who somebody is who invites one of this computer's endpoints, from an address that has no session. Nobody
// while that isn't clear: he repeats himself. Whoever says, or shows, that he is the peer of a session that
// stands is asked about first; if that one is silent, it ends. Who only says so may not be him while he is
// seen elsewhere.
PeerKey identifyNewcomer (const NetMIDIFactoryBase& hosts, const NetMIDIFactoryBase* clients,
                          const NetMIDIDeviceIdentity& newcomer, const Tarv::BString& endpoint,
                          const std::function<bool (const NetMIDIDeviceBase&)>& isStanding,
                          const std::function<PeerProof (const NetMIDIDeviceBase&)>& getProof);

// Whether as many of his computer wait for the user as may. He is asked about each, and a stranger can come
// from ever new ports under ever new names. Friends don't count.
bool isOneTooMany (const NetMIDIFactoryBase& hosts, const PeerKey& newcomer, const Tarv::BNetAddress& sender);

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
