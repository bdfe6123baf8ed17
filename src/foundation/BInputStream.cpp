#include "foundation/BInputStream.h"

#include "foundation/Paths.h"
#include "platform/system.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <utility>

namespace Tarv
{

BMemInputStream::BMemInputStream (const void* data, int length) :
    bytes (static_cast<const uint8_t*> (data)),
    size (data != nullptr ? std::max (length, 0) : 0)
{
}

BMemInputStream::BMemInputStream (std::unique_ptr<uint8_t[]> data, int length) :
    owned (std::move (data)),
    bytes (owned.get()),
    size (owned != nullptr ? std::max (length, 0) : 0)
{
}

int BMemInputStream::read (void* buffer, int n)
{
    const int taken = std::clamp (n, 0, available());
    if (taken > 0)
        std::memcpy (buffer, bytes + position, static_cast<size_t> (taken));
    position += taken;
    return taken;
}

BFileInputStream::BFileInputStream (const BString& filePath) : path (filePath)
{
    name = fileBaseName (path) + fileExtension (path);
}

BFileInputStream::~BFileInputStream()
{
    if (file != nullptr)
        std::fclose (file);
}

bool BFileInputStream::open()
{
    if (file != nullptr)
        std::fclose (file);
    file = platform::openFile (path.c_str(), "rb");
    if (file == nullptr)
        return false;

    size = std::fseek (file, 0, SEEK_END) == 0 ? std::ftell (file) : 0;
    std::rewind (file);
    return true;
}

int BFileInputStream::read (void* buffer, int n)
{
    if (n <= 0)
        return 0;
    if (file == nullptr)
        return -1;
    const auto taken = std::fread (buffer, 1, static_cast<size_t> (n), file);
    return taken == 0 && std::ferror (file) ? -1 : static_cast<int> (taken);
}

int BFileInputStream::available()
{
    const int64_t position = file != nullptr ? std::ftell (file) : size;
    return static_cast<int> (std::clamp<int64_t> (size - position, 0, INT_MAX));
}

} // namespace Tarv
