#pragma once

#include "qtmnp/wire/NetMidiIdentity.h"

// What the page of a peer of the own protocol says about it. Empty texts are not shown.
namespace PeerTexts
{

Tarv::BString device (const Tr::NetMidiIdentity& peer);
Tarv::BString application (const Tr::NetMidiIdentity& peer);

// Why there are no Direct MIDI ports below it.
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
