#pragma once

#include "foundation/crypto/BHashBase.h"
#include "foundation/crypto/HashBlocks.h"

namespace Tarv
{

// SHA-256.
class BSHA256 : public BHashBase
{
protected:
    bool begin() override;
    bool process (const uint8_t* data, int length) override;
    bool finish() override;
    bool getDigest (uint8_t* out, int* length) override;

private:
    void compress (const HashBlocks::Block& block);

    HashBlocks blocks;
    std::array<uint32_t, 8> words{};
};

} // namespace Tarv
