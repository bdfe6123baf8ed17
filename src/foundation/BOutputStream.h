#pragma once

#include "foundation/BString.h"

#include <cstdint>
#include <cstdio>
#include <memory>

namespace Tarv
{

// Where bytes are written to: a block of memory or a file.
class BOutputStream
{
public:
    BOutputStream() = default;
    virtual ~BOutputStream() = default;

    BOutputStream (const BOutputStream&) = delete;
    BOutputStream& operator= (const BOutputStream&) = delete;

    // False when not everything could be written.
    virtual bool write (const void* data, int n) = 0;

    bool writeText (const BString& text) { return write (text.c_str(), text.length()); }

    virtual int getSize() const { return 0; }

    virtual int getCapacity() const { return 0; }

    virtual void reserve (int) {}

    virtual bool ensureCapacity (int) { return false; }

    BString name;             // for messages
    BString lineEnd = "\r\n"; // what writers of text put after each line
};

// Collects everything in one block, which grows by at least growBy bytes. Nothing calls this yet.
class BMemOutputStream : public BOutputStream
{
public:
    explicit BMemOutputStream (int growthStep) : growBy (growthStep) {}

    bool write (const void* data, int n) override;

    const uint8_t* getData() const { return block.get(); } // valid until the next write

    int getSize() const override { return size; }

    int getCapacity() const override { return capacity; }

    void reserve (int n) override { ensureCapacity (n); }

    bool ensureCapacity (int n) override;

    // Everything written so far.
    BString getText() const;

private:
    std::unique_ptr<uint8_t[]> block;
    int size = 0;
    int capacity = 0;
    const int growBy;
};

// A full disk may show only when the file is closed: ask close() whether everything has arrived.
class BFileOutputStream : public BOutputStream
{
public:
    explicit BFileOutputStream (const BString& filePath = {}) { setFile (filePath); }

    ~BFileOutputStream() override { close(); }

    // Closes the file when the path changes.
    void setFile (const BString& newPath);

    const BString& getPath() const { return path; }

    // Makes the file, or empties it. Mode "wbx" refuses an existing one.
    bool open (const char* mode = "wb");

    bool isOpen() const { return file != nullptr; }

    // For what the stream doesn't offer. Null while closed.
    std::FILE* getFile() const { return file; }

    bool write (const void* data, int n) override;

    // False when any write since open() has failed, also one that only shows now.
    bool close();

private:
    BString path;
    std::FILE* file = nullptr;
    bool failed = false;
};

} // namespace Tarv
