#include "qtmnp/wire/SubPortMessages.h"

#include "foundation/Utf8.h"
#include "qtmnp/wire/MessageTypes.h"

#include <algorithm>
#include <cstring>
#include <utility>

using Tarv::BString;

namespace
{

constexpr int maxName = 200;
constexpr int entryHeader = 8;

bool isValidType (qtmnp::Bytes payload, size_t shortest)
{
    return payload.size() >= shortest && payload[0] >= 1 && payload[0] <= QTMNP_SubPort_lastType;
}

// Reads the text up to the first NUL, or to the end.
BString readName (qtmnp::Bytes bytes)
{
    return Tarv::cleanUtf8 (bytes.data(), static_cast<int> (bytes.size()));
}

uint8_t high (uint16_t value)
{
    return static_cast<uint8_t> (value >> 8);
}

uint8_t low (uint16_t value)
{
    return static_cast<uint8_t> (value);
}

} // namespace

bool QTMNP_SubPort_Info::equals (const QTMNP_SubPort_Info& other) const
{
    return type == other.type && name == other.name
           && (host.isEmpty() || other.host.isEmpty() || host.equals (other.host, true));
}

bool QTMNP_SubPort_Info::comesBefore (const QTMNP_SubPort_Info& other) const
{
    if (const auto order = host.compareNatural (other.host); order != 0)
        return order < 0;
    if (const auto order = name.compareNatural (other.name, true); order != 0)
        return order < 0;
    return name == other.name ? host < other.host : name < other.name;
}

int QTMNP_SubPort_Info::serialize (uint8_t* buffer, int size) const
{
    const auto text = Tarv::cutUtf8 (name, maxName);
    const auto needed = entryHeader + text.length() + 1;
    if (needed > size)
        return 0;
    std::memset (buffer, 0, entryHeader);
    buffer[0] = static_cast<uint8_t> (type);
    buffer[1] = static_cast<uint8_t> (portKind);
    qtmnp::write16 (&buffer[2], directions);
    std::memcpy (&buffer[entryHeader], text.c_str(), static_cast<size_t> (text.length()) + 1);
    return needed;
}

namespace qtmnp
{

bool isSubPortMessageAllowed (uint8_t messageType, uint8_t local, uint8_t peer)
{
    const bool provides = (local & QTMNP_Cap_SubPortProvider) != 0 && (peer & QTMNP_Cap_SubPortConsumer) != 0;
    const bool consumes = (local & QTMNP_Cap_SubPortConsumer) != 0 && (peer & QTMNP_Cap_SubPortProvider) != 0;
    switch (messageType)
    {
        case QTMNP_MT_SubPortListSubscribe:
        case QTMNP_MT_SubPortOpen:
            return provides;
        case QTMNP_MT_SubPortList:
        case QTMNP_MT_SubPortOpenReply:
        case QTMNP_MT_SubPortFlags:
            return consumes;
        case QTMNP_MT_SubPortClose:
        case QTMNP_MT_SubPortData:
            return provides || consumes;
        default:
            return false;
    }
}

//==============================================================================
Payload SubPortListSubscribe::write() const
{
    return { type, 1, subscribe, 0 };
}

std::optional<SubPortListSubscribe> SubPortListSubscribe::read (Bytes payload)
{
    if (! isValidType (payload, 4) || payload[1] != 1)
        return {};
    return SubPortListSubscribe{ payload[0], payload[2] != 0 };
}

//==============================================================================
Payload SubPortListPage::write (uint8_t type, const std::vector<QTMNP_SubPort_Info>& list, size_t first,
                                size_t& count)
{
    Payload page (maxPayload);
    size_t size = 8;
    for (count = 0; first + count < list.size(); ++count)
    {
        const auto added = list[first + count].serialize (&page[size], static_cast<int> (maxPayload - size));
        if (added == 0)
            break;
        size += static_cast<size_t> (added);
    }
    page[0] = type;
    page[1] = 1;
    write16 (&page[2], static_cast<uint16_t> (list.size()));
    write16 (&page[4], static_cast<uint16_t> (first));
    write16 (&page[6], static_cast<uint16_t> (count));
    page.resize (size);
    return page;
}

std::optional<SubPortListPage> SubPortListPage::read (Bytes payload)
{
    if (! isValidType (payload, 8) || payload[1] != 1)
        return {};
    SubPortListPage page{ payload[0], read16 (&payload[2]), read16 (&payload[4]), read16 (&payload[6]), {} };
    if (page.first + page.count > page.total)
        return {};

    auto rest = payload.subspan (8);
    for (int i = 0; i < page.count && rest.size() > entryHeader; ++i)
    {
        const auto text = rest.subspan (entryHeader);
        const auto end = std::find (text.begin(), text.end(), 0);
        QTMNP_SubPort_Info info{ rest[0], rest[1], read16 (&rest[2]), readName (text), {} };
        rest = Bytes (end == text.end() ? end : end + 1, text.end());
        if (info.type == page.type)
            page.entries.push_back (std::move (info));
    }
    return page;
}

std::optional<std::vector<QTMNP_SubPort_Info>> SubPortListReader::add (const SubPortListPage& page)
{
    if (page.first == 0)
        entries.clear();
    else if (page.first != next)
        return {};

    entries.insert (entries.end(), page.entries.begin(), page.entries.end());
    next = uint32_t{ page.first } + page.count;
    if (next != page.total)
        return {};
    next = 0;
    return std::exchange (entries, {});
}

//==============================================================================
Payload SubPortOpen::write() const
{
    const auto text = Tarv::cutUtf8 (name, maxName);
    Payload payload (7 + static_cast<size_t> (text.length()));
    payload[0] = type;
    write16 (&payload[2], directions);
    write16 (&payload[4], requesterIndex);
    std::copy_n (text.c_str(), text.length(), &payload[6]);
    return payload;
}

std::optional<SubPortOpen> SubPortOpen::read (Bytes payload)
{
    if (! isValidType (payload, 7))
        return {};
    return SubPortOpen{ payload[0], read16 (&payload[2]), read16 (&payload[4]),
                        readName (payload.subspan (6)) };
}

Payload SubPortOpenReply::write() const
{
    return { type,
             portKind,
             high (offered),
             low (offered),
             high (open),
             low (open),
             high (providerIndex),
             low (providerIndex),
             high (requesterIndex),
             low (requesterIndex),
             reason };
}

std::optional<SubPortOpenReply> SubPortOpenReply::read (Bytes payload)
{
    if (! isValidType (payload, 11))
        return {};
    return SubPortOpenReply{ payload[0],           payload[1],           read16 (&payload[2]),
                             read16 (&payload[4]), read16 (&payload[6]), read16 (&payload[8]),
                             payload[10] };
}

Payload SubPortClose::write() const
{
    return {
        type, 0, high (senderIndex), low (senderIndex), high (receiverIndex), low (receiverIndex), reason
    };
}

std::optional<SubPortClose> SubPortClose::read (Bytes payload)
{
    if (! isValidType (payload, 7))
        return {};
    return SubPortClose{ payload[0], read16 (&payload[2]), read16 (&payload[4]), payload[6] };
}

Payload SubPortFlags::write() const
{
    return { type,
             0,
             high (offered),
             low (offered),
             high (senderIndex),
             low (senderIndex),
             high (receiverIndex),
             low (receiverIndex) };
}

std::optional<SubPortFlags> SubPortFlags::read (Bytes payload)
{
    if (! isValidType (payload, 8))
        return {};
    return SubPortFlags{ payload[0], read16 (&payload[2]), read16 (&payload[4]), read16 (&payload[6]) };
}

Payload SubPortData::writeHeader() const
{
    return { type, 0, high (receiverIndex), low (receiverIndex) };
}

std::optional<SubPortData> SubPortData::read (Bytes payload)
{
    if (! isValidType (payload, 4))
        return {};
    return SubPortData{ payload[0], read16 (&payload[2]), payload.subspan (4) };
}

} // namespace qtmnp
