#pragma once

#include "qtmnp/wire/NetMidiIdentity.h"
#include "qtmnp/wire/PacketCodec.h"

#include <optional>
#include <vector>

// The datagrams of the directory. Each says whether it went to a single host or to a whole network.
namespace qtmnp
{

enum class SentTo : uint8_t
{
    unknown = 0, // by programs that don't say it
    network = 1,
    host = 3
};

// Asks for the identities of whoever receives it.
std::vector<uint8_t> writeDirectoryQuery (SentTo);
SentTo readDirectoryQuery (Bytes payload);

// Tells of an identity, or that it is gone.
struct DirectoryNotice
{
    uint8_t kind = 0;
    SentTo sentTo = SentTo::unknown;
    Tr::NetMidiIdentity identity; // Of its address only the port travels.
};

std::vector<uint8_t> writeDirectoryNotice (uint8_t type, const DirectoryNotice&);
std::optional<DirectoryNotice> readDirectoryNotice (Bytes payload);

} // namespace qtmnp
