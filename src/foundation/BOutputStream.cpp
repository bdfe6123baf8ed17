#include "foundation/BOutputStream.h"

#include "foundation/Paths.h"
#include "platform/system.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <new>

namespace Tarv
{

bool BMemOutputStream::write (const void* data, int n)
{
    if (n <= 0)
        return true;
    if (n > INT_MAX - size || ! ensureCapacity (size + n))
        return false;
    std::memcpy (block.get() + size, data, static_cast<size_t> (n));
    size += n;
    return true;
}

bool BMemOutputStream::ensureCapacity (int n)
{
    if (n <= capacity)
        return true;

    const int grown =
        capacity > 0 ? static_cast<int> (std::min<int64_t> (int64_t (capacity) + growBy, INT_MAX)) : 0;
    const int larger = std::max (n, grown);
    std::unique_ptr<uint8_t[]> replacement (new (std::nothrow) uint8_t[static_cast<size_t> (larger)]);
    if (replacement == nullptr)
        return false;
    std::copy_n (block.get(), size, replacement.get());
    block = std::move (replacement);
    capacity = larger;
    return true;
}

BString BMemOutputStream::getText() const
{
    return { reinterpret_cast<const char*> (block.get()), size };
}

void BFileOutputStream::setFile (const BString& newPath)
{
    const auto getFileName = [] (const BString& of) { return fileBaseName (of) + fileExtension (of); };

    if (newPath != path)
        close();
    if (name.isEmpty() || name == getFileName (path))
        name = getFileName (newPath);
    path = newPath;
}

bool BFileOutputStream::open (const char* mode)
{
    close();
    file = platform::openFile (path.c_str(), mode);
    failed = file == nullptr;
    return ! failed;
}

bool BFileOutputStream::write (const void* data, int n)
{
    const bool written =
        file != nullptr && (n <= 0 || std::fwrite (data, static_cast<size_t> (n), 1, file) == 1);
    failed |= ! written;
    return written;
}

bool BFileOutputStream::close()
{
    if (file != nullptr && std::fclose (file) != 0)
        failed = true;
    file = nullptr;
    return ! failed;
}

} // namespace Tarv
