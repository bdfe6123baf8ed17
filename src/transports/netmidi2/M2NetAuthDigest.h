#pragma once

#include "foundation/BString.h"
#include "transports/netmidi2/M2NetPacket.h"

#include <array>
#include <optional>

namespace Tr
{

// What a host asks a client to prove its secret with. None while nothing was asked.
using M2NetNonce = std::optional<std::array<uint8_t, M2Net::nonceSize>>;

M2NetNonce makeCryptoNonce();

// Proves that somebody knows a secret without telling it: SHA-256 over the nonce and the secret.
class M2NetAuthDigest
{
public:
    M2NetAuthDigest (const M2NetNonce&, const Tarv::BString& secret);
    M2NetAuthDigest (const M2NetNonce&, const Tarv::BString& userName, const Tarv::BString& password);

    std::array<uint8_t, M2Net::digestSize> bytes{};
    bool valid = false; // Nothing is proved with an empty text.
};

} // namespace Tr
