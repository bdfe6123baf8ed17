#pragma once

#include "foundation/crypto/BlockHash.h"

namespace Tarv
{

// SHA-256.
class BSHA256 final : public BlockHash<8>
{
public:
    BSHA256();

private:
    void compress() override;
};

} // namespace Tarv
