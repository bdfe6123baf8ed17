#pragma once

#include "qtmnp/wire/NetMidiIdentity.h"

// What the page of a peer says about it, for the program's own protocol. Empty texts are not shown.
namespace PeerTexts
{

Tarv::BString device (const Tr::NetMidiIdentity& peer);
Tarv::BString application (const Tr::NetMidiIdentity& peer);

// The facts from which `missingPorts` tells why the page lists no Direct MIDI ports.
struct PortFacts
{
    bool isConnected = false;
    bool hasSession = false;
    bool supportsPorts = false;
    bool isListReceived = false;
    bool hasRows = false;
};

Tarv::BString missingPorts (const PortFacts& facts, const Tr::NetMidiIdentity& peer);

} // namespace PeerTexts
