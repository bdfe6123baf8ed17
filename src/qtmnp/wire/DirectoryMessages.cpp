#include "qtmnp/wire/DirectoryMessages.h"

#include "qtmnp/wire/MessageTypes.h"

namespace qtmnp
{

namespace
{

constexpr size_t noticeHeader = 4; // kind, port (2 bytes) and path flags, followed by the identity

std::vector<uint8_t> makeDatagram (uint8_t type, Bytes payload)
{
    PacketBuffer packet;
    const auto size = writePacket (packet, type, payload);
    return { packet.begin(), packet.begin() + static_cast<std::ptrdiff_t> (size) };
}

// Bit 0: the flags are valid. Bit 1: sent to a single computer.
SentTo readPathFlags (uint8_t flags)
{
    return (flags & 1) == 0 ? SentTo::unknown : (flags & 2) == 0 ? SentTo::network : SentTo::host;
}

} // namespace

std::vector<uint8_t> writeDirectoryQuery (SentTo sentTo)
{
    const auto flags = static_cast<uint8_t> (sentTo);
    return makeDatagram (QTMNP_MT_DirectoryQuery, { &flags, 1 });
}

SentTo readDirectoryQuery (Bytes payload)
{
    return payload.empty() ? SentTo::unknown : readPathFlags (payload[0]);
}

std::vector<uint8_t> writeDirectoryNotice (uint8_t type, const DirectoryNotice& notice)
{
    uint8_t payload[maxPayload];
    payload[0] = notice.kind;
    write16 (&payload[1], notice.identity.address.port());
    payload[3] = static_cast<uint8_t> (notice.sentTo);
    const auto length = notice.identity.serialize (&payload[noticeHeader], maxPayload - noticeHeader);
    return makeDatagram (type, { payload, noticeHeader + static_cast<size_t> (length) });
}

std::optional<DirectoryNotice> readDirectoryNotice (Bytes payload)
{
    if (payload.size() <= noticeHeader)
        return {};
    DirectoryNotice notice{ payload[0], readPathFlags (payload[3]), {} };
    const auto texts = payload.subspan (noticeHeader);
    notice.identity.parse (texts.data(), static_cast<int> (texts.size()));
    notice.identity.address = Tarv::BNetAddress (uint32_t{ 0 }, read16 (&payload[1]));
    return notice;
}

} // namespace qtmnp
