#pragma once

#include "foundation/BString.h"
#include "foundation/net/BNetAddress.h"
#include "netmidi/PeerKey.h"

#include <cstdint>

namespace Tr
{

// What a peer says about itself, and the address it was seen at. A value.
class NetMidiIdentity
{
public:
    void init (const Tarv::BString& newName, const Tarv::BString& newApp, const Tarv::BString& newVersion);
    void clear();

    // Describes this program on this computer. The address stays as it is.
    void fillLocal();

    Tarv::BString name; // as users see it
    Tarv::BString app, appVersion;
    Tarv::BString id; // of the installation
    Tarv::BString locale;
    Tarv::BString host;
    Tarv::BString device; // the model of a hardware box; empty for computers
    Tarv::BString os, osVersion;
    Tarv::BNetAddress address;

    // Who it is; only that counts when two are compared to see whether they are one peer. Never sent.
    PeerKey peer;

    // What it is called here: see PeerKey::text. Its own name as long as it is unclear who it is.
    const Tarv::BString& knownName() const { return peer ? peer.text() : name; }

    // The texts as they travel, each with a NUL at its end. Writing stops before the first one that does
    // not fit; missing texts are read as empty ones. Both return the number of bytes used, and neither
    // touches the address.
    int serialize (uint8_t* buffer, int size) const;
    int parse (const uint8_t* bytes, int length);

    // The same texts and address.
    bool operator== (const NetMidiIdentity& other) const;

    // Whether an entry that an older program has made in the list of accepted or refused peers means this
    // one.
    bool matchesName (const Tarv::BString& text) const;

    bool isTarvBox() const; // a hardware box of the same maker

    // For people: all about the peer; where it is; its web page, empty without an IP address.
    Tarv::BString describe() const;
    Tarv::BString getLocationText() const;
    Tarv::BString getWebUrl() const;
};

// Stands for a peer in lists and in the ids of its alerts.
Tarv::BString netMidiSettingsKey (const NetMidiIdentity&);

// The name of this computer, read when it is first asked for.
Tarv::BString cachedLocalHostName();

// Reads it again.
void refreshLocalHostName();

} // namespace Tr
