#pragma once

#include "foundation/BString.h"
#include "qtmnp/wire/MessageTypes.h"

#include <cstdint>
#include <memory>

class QTMNP_SubPort;

// A port that a peer offers, as its list tells about it. A value.
struct QTMNP_SubPort_Info
{
    // The same port. An empty host stands for any.
    bool equals (const QTMNP_SubPort_Info& other) const;

    // The order in which users see ports: by host, those without one first, then by name.
    bool comesBefore (const QTMNP_SubPort_Info& other) const;

    // The port of a peer that is connected now; null when there is none.
    std::shared_ptr<QTMNP_SubPort> findSubPort() const;

    // Writes the entry of a list, with the name cut to 200 bytes. Returns its size; 0 when it doesn't fit.
    int serialize (uint8_t* buffer, int size) const;

    int type = 0;     // QTMNP_SubPort_Type
    int portKind = 0; // of the provider's own; 8 bits travel
    uint16_t directions = QTMNP_SubPort_In | QTMNP_SubPort_Out;
    Tarv::BString name;
    Tarv::BString host; // Doesn't travel: the reader fills in the name of the peer.
};
