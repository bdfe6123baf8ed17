#pragma once

#include "foundation/BString.h"
#include "qtmnp/wire/PacketCodec.h"
#include "qtmnp/wire/QTMNP_SubPort_Info.h"

#include <cstdint>
#include <optional>
#include <vector>

// The payloads of the sub-port messages. Reading gives nothing when one is too short or has an unknown
// sub-port type. An index is the place of a sub-port in the list of the side that it belongs to.
namespace qtmnp
{

using Payload = std::vector<uint8_t>;

// Whether the capabilities of both sides allow the receiver to act on a message of this type.
bool isSubPortMessageAllowed (uint8_t messageType, uint8_t local, uint8_t peer);

struct SubPortListSubscribe
{
    Payload write() const;
    static std::optional<SubPortListSubscribe> read (Bytes);

    uint8_t type = 0;
    bool subscribe = true;
};

// A list travels in as many pages as it takes; an empty one is a single page.
struct SubPortListPage
{
    // The entries from `first` on that fit into one packet; sets `count` to their number.
    static Payload write (uint8_t type, const std::vector<QTMNP_SubPort_Info>& list, size_t first,
                          size_t& count);
    static std::optional<SubPortListPage> read (Bytes);

    uint8_t type = 0;
    uint16_t total = 0, first = 0, count = 0;
    std::vector<QTMNP_SubPort_Info> entries; // those of the list's own type
};

// Puts a list together from its pages, for one sub-port type.
class SubPortListReader
{
public:
    // The whole list with its last page. A page that doesn't follow the one before it is dropped.
    std::optional<std::vector<QTMNP_SubPort_Info>> add (const SubPortListPage&);

private:
    std::vector<QTMNP_SubPort_Info> entries;
    uint32_t next = 0;
};

struct SubPortOpen
{
    Payload write() const;
    static std::optional<SubPortOpen> read (Bytes);

    uint8_t type = 0;
    uint16_t directions = 0;
    uint16_t requesterIndex = 0;
    Tarv::BString name; // At most 200 bytes travel.
};

struct SubPortOpenReply
{
    Payload write() const;
    static std::optional<SubPortOpenReply> read (Bytes);

    uint8_t type = 0;
    uint8_t portKind = 0;
    uint16_t offered = 0, open = 0; // directions
    uint16_t providerIndex = 0, requesterIndex = 0;
    uint8_t reason = 0;
};

struct SubPortClose
{
    Payload write() const;
    static std::optional<SubPortClose> read (Bytes);

    uint8_t type = 0;
    uint16_t senderIndex = 0, receiverIndex = 0;
    uint8_t reason = 0;
};

struct SubPortFlags
{
    Payload write() const;
    static std::optional<SubPortFlags> read (Bytes);

    uint8_t type = 0;
    uint16_t offered = 0; // directions
    uint16_t senderIndex = 0, receiverIndex = 0;
};

struct SubPortData
{
    // What goes in front of the MIDI bytes.
    Payload writeHeader() const;
    static std::optional<SubPortData> read (Bytes);

    uint8_t type = 0;
    uint16_t receiverIndex = 0;
    Bytes midi; // within the payload
};

} // namespace qtmnp
