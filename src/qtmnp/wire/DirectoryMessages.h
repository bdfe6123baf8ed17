#pragma once

#include "qtmnp/wire/NetMidiIdentity.h"
#include "qtmnp/wire/PacketCodec.h"

#include <optional>
#include <vector>

// The datagrams of the directory. Each says whether it was sent to a single computer or to a whole network.
namespace qtmnp
{

enum class SentTo : uint8_t
{
    unknown = 0, // the sender doesn't say it
    network = 1,
    host = 3
};

// Asks every directory that receives it for its identities.
std::vector<uint8_t> writeDirectoryQuery (SentTo);
SentTo readDirectoryQuery (Bytes payload);

// Announces or withdraws an identity.
struct DirectoryNotice
{
    uint8_t kind = 0;
    SentTo sentTo = SentTo::unknown;
    Tr::NetMidiIdentity identity; // only the port of its address is transmitted
};

std::vector<uint8_t> writeDirectoryNotice (uint8_t type, const DirectoryNotice&);
std::optional<DirectoryNotice> readDirectoryNotice (Bytes payload);

} // namespace qtmnp
