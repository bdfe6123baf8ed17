#pragma once

#include "foundation/BString.h"
#include "transports/netmidi2/M2NetPacket.h"

#include <array>
#include <optional>

namespace Tr
{

// Random bytes that a host sends, with which the client proves its secret. Empty until the host has asked.
using M2NetNonce = std::optional<std::array<uint8_t, M2Net::nonceSize>>;

M2NetNonce makeCryptoNonce();

// Proves the knowledge of a secret without revealing it: SHA-256 over the nonce and the secret.
class M2NetAuthDigest
{
public:
    M2NetAuthDigest (const M2NetNonce&, const Tarv::BString& secret);
    M2NetAuthDigest (const M2NetNonce&, const Tarv::BString& userName, const Tarv::BString& password);

    std::array<uint8_t, M2Net::digestSize> bytes{};
    bool valid = false; // false if the nonce or a text is empty, because that proves nothing
};

} // namespace Tr
