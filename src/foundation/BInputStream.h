#pragma once

#include "foundation/BString.h"

#include <cstdint>
#include <cstdio>
#include <memory>

namespace Tarv
{

// A source of bytes: a block of memory or a file. Not used yet.
class BInputStream
{
public:
    BInputStream() = default;
    virtual ~BInputStream() = default;

    BInputStream (const BInputStream&) = delete;
    BInputStream& operator= (const BInputStream&) = delete;

    // Reads up to `n` bytes. Returns how many were read: 0 at the end, -1 after an error.
    virtual int read (void* buffer, int n) = 0;

    // How many bytes follow, as far as it is known; never negative.
    virtual int available() = 0;

    BString name; // for messages
};

class BMemInputStream : public BInputStream
{
public:
    // The caller must keep the bytes as long as the stream exists.
    BMemInputStream (const void* data, int length);
    BMemInputStream (std::unique_ptr<uint8_t[]> data, int length);

    int read (void* buffer, int n) override;

    int available() override { return size - position; }

private:
    const std::unique_ptr<uint8_t[]> owned;
    const uint8_t* const bytes;
    const int size;
    int position = 0;
};

class BFileInputStream : public BInputStream
{
public:
    explicit BFileInputStream (const BString& filePath);
    ~BFileInputStream() override;

    bool open();

    int read (void* buffer, int n) override;

    int available() override;

private:
    const BString path;
    std::FILE* file = nullptr;
    int64_t size = 0; // when it was opened
};

} // namespace Tarv
