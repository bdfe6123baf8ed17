#pragma once

#include "foundation/BString.h"
#include "qtmnp/wire/MessageTypes.h"
#include "qtmnp/wire/SubPortMessages.h"

#include <cstdint>
#include <vector>

namespace qtmnp
{

// One sub-port as this side sees it. All directions are QTMNP_SubPort_Direction bits.
struct SubPortState
{
    enum Phase : uint8_t
    {
        disconnected,
        connecting,
        connected
    };

    static constexpr uint16_t noIndex = 0xFFFF;

    uint8_t type = 0; // QTMNP_SubPort_Type
    uint8_t portKind = 0;
    bool isLocal = false; // This side offers it; else the peer does.
    uint16_t localIndex = noIndex;
    uint16_t peerIndex = noIndex;
    Phase phase = disconnected;
    uint16_t offered = 0;   // what the provider's port can do
    uint16_t requested = 0; // what the consumer asked for
    uint16_t open = 0;      // what the provider granted

    bool operator== (const SubPortState&) const = default;
};

// One step of a sub-port: whatever a side wants or receives, as plain rules without a session. It changes the
// state and collects what is to be sent and what listeners hear, in their order.
class SubPortStep
{
public:
    SubPortStep (const SubPortState& before, const Tarv::BString& portName) : state (before), name (portName)
    {
    }

    // Of the consumer. Without directions it asks for those offered, or for both.
    void requestOpen (uint16_t directions);

    // Of the provider. Nothing is granted that isn't requested any more.
    void grant (uint16_t directions, uint8_t reason);

    // Open directions that are no longer offered close with the reason.
    void setOffered (uint16_t directions, bool tellPeer, uint8_t reason);

    // Takes the request back too.
    void close (uint8_t reason);

    // Received. The first is true when the provider has to answer.
    bool handle (const SubPortOpen&);
    void handle (const SubPortOpenReply&);
    void handle (const SubPortClose&);
    void handle (const SubPortFlags&);

    struct Packet
    {
        uint8_t type;
        Payload payload;
    };

    struct Event
    {
        enum Kind
        {
            connecting,
            connected,
            disconnected,
            offeredChanged
        };

        Kind kind;
        uint8_t reason = 0; // of a disconnection

        bool operator== (const Event&) const = default;
    };

    SubPortState state;
    std::vector<Packet> packets;
    std::vector<Event> events;

private:
    void setPhase (SubPortState::Phase, uint8_t reason, bool force);
    void sendClose (uint8_t reason);
    void closeHere (uint8_t reason);
    void takeReply (uint8_t portKind, uint16_t offered, uint16_t open, uint8_t reason);

    const Tarv::BString name;
};

} // namespace qtmnp
