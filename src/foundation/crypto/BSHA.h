#pragma once

#include "foundation/crypto/BlockHash.h"

namespace Tarv
{

// SHA-1.
class BSHA final : public BlockHash<5>
{
public:
    BSHA();

    // If true, the hashes of this thread read every four bytes of the padded message in reverse order.
    // Restore the old value after your own hashing. Not used yet.
    static thread_local bool swapWords;

private:
    void compress() override;
};

} // namespace Tarv
