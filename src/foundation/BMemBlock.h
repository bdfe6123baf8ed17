#pragma once

#include <cstdint>
#include <vector>

namespace Tarv
{

// A block of bytes that grows. When memory can't be had it stays as it was and the result is false.
class BMemBlock
{
public:
    explicit BMemBlock (int initialCapacity = 0);

    uint8_t* data() { return bytes.data(); }

    const uint8_t* data() const { return bytes.data(); }

    int size() const { return static_cast<int> (bytes.size()); }

    int capacity() const { return static_cast<int> (bytes.capacity()); }

    bool isEmpty() const { return bytes.empty(); }

    int growBy = 64; // the least that append() grows by

    // Keeps the bytes that fit; new ones are 0.
    bool setSize (int n);

    bool append (const void* newBytes, int n);

private:
    std::vector<uint8_t> bytes;
};

} // namespace Tarv
