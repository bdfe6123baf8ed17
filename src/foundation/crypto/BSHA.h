#pragma once

#include "foundation/crypto/BHashBase.h"
#include "foundation/crypto/HashBlocks.h"

namespace Tarv
{

// SHA-1.
class BSHA : public BHashBase
{
public:
    // While set, this thread's hashes read every four bytes of the padded message in reverse order.
    // Set it around your own hashing and leave it as you found it.
    static thread_local bool swapWords;

    void reset() override;

protected:
    bool begin() override;
    bool process (const uint8_t* data, int length) override;
    bool finish() override;
    bool getDigest (uint8_t* out, int* length) override;

private:
    void compress (const HashBlocks::Block& block);

    HashBlocks blocks;
    std::array<uint32_t, 5> words{};
};

} // namespace Tarv
