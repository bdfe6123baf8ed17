#include "foundation/BMemBlock.h"

#include <algorithm>
#include <climits>
#include <new>

namespace Tarv
{

namespace
{
bool makeRoom (std::vector<uint8_t>& bytes, int64_t capacity)
{
    if (capacity > INT_MAX)
        return false;
    try
    {
        bytes.reserve (static_cast<size_t> (capacity));
        return true;
    }
    catch (const std::bad_alloc&)
    {
        return false;
    }
}
} // namespace

BMemBlock::BMemBlock (int initialCapacity)
{
    makeRoom (bytes, std::max (initialCapacity, 0));
}

bool BMemBlock::setSize (int n)
{
    n = std::max (n, 0);
    if (! makeRoom (bytes, n))
        return false;
    bytes.resize (static_cast<size_t> (n));
    return true;
}

bool BMemBlock::append (const void* newBytes, int n)
{
    if (newBytes == nullptr || n <= 0)
        return true;

    if (growBy <= 0)
        growBy = 64;
    const auto needed = int64_t (size()) + n;
    if (needed > capacity()
        && ! makeRoom (bytes, std::max (needed, std::min<int64_t> (int64_t (size()) + growBy, INT_MAX))))
        return false;

    const auto* first = static_cast<const uint8_t*> (newBytes);
    bytes.insert (bytes.end(), first, first + n);
    return true;
}

} // namespace Tarv
