#pragma once

#include "foundation/BString.h"
#include "qtmnp/wire/MessageTypes.h"

#include <cstdint>
#include <memory>

class QTMNP_SubPort;

// Describes a port that a peer offers. A value type.
struct QTMNP_SubPort_Info
{
    // Whether both describe the same port. An empty host matches any host.
    bool equals (const QTMNP_SubPort_Info& other) const;

    // The order in which users see ports: by host, then by name. Ports without a host come first.
    bool comesBefore (const QTMNP_SubPort_Info& other) const;

    // Searches the sessions with the peer `host` for this port, the established sessions first. Returns null
    // if there is none.
    std::shared_ptr<QTMNP_SubPort> findSubPort() const;

    // Writes an entry of a list, with the name cut to 200 bytes. Returns its size, or 0 if it doesn't fit.
    int serialize (uint8_t* buffer, int size) const;

    int type = 0;     // QTMNP_SubPort_Type
    int portKind = 0; // kind of the provider's port; 8 bits are transmitted
    uint16_t directions = QTMNP_SubPort_In | QTMNP_SubPort_Out;
    Tarv::BString name;
    Tarv::BString host; // not transmitted, but filled in by the receiver: the name of the peer
};
