#include "transports/netmidi2/M2NetAuthDigest.h"

#include "foundation/Random.h"
#include "foundation/crypto/BSHA256.h"

#include <algorithm>
#include <vector>

namespace Tr
{

using Tarv::BString;

namespace
{

bool compute (const M2NetNonce& nonce, std::initializer_list<const BString*> texts,
              std::array<uint8_t, M2Net::digestSize>& digest)
{
    if (! nonce
        || std::any_of (texts.begin(), texts.end(), [] (const BString* text) { return text->isEmpty(); }))
        return false;
    std::vector<uint8_t> input (nonce->begin(), nonce->end());
    for (const auto* text : texts)
        input.insert (input.end(), text->c_str(), text->c_str() + text->length());
    Tarv::BSHA256 hash;
    int length = M2Net::digestSize;
    return hash.update (input.data(), static_cast<int> (input.size()))
           && hash.takeDigest (digest.data(), &length);
}

} // namespace

M2NetNonce makeCryptoNonce()
{
    std::array<uint8_t, M2Net::nonceSize> nonce;
    for (auto& byte : nonce)
        byte = static_cast<uint8_t> (Tarv::randomRange (0x21, 0x7E));
    return nonce;
}

M2NetAuthDigest::M2NetAuthDigest (const M2NetNonce& nonce, const BString& secret)
{
    valid = compute (nonce, { &secret }, bytes);
}

M2NetAuthDigest::M2NetAuthDigest (const M2NetNonce& nonce, const BString& userName, const BString& password)
{
    valid = compute (nonce, { &userName, &password }, bytes);
}

} // namespace Tr
