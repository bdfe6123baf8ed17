#pragma once

#include "foundation/crypto/BlockHash.h"

namespace Tarv
{

// SHA-1.
class BSHA final : public BlockHash<5>
{
public:
    BSHA();

    // While set, this thread's hashes read every four bytes of the padded message in reverse order.
    // Set it around your own hashing and leave it as you found it.
    static thread_local bool swapWords;

private:
    void compress() override;
};

} // namespace Tarv
