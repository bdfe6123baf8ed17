// ctest: alone
#include "foundation/Files.h"

#include <cerrno>
#include <cstring>
#include <dirent.h>
#include <gtest/gtest.h>

static int readable = -1; // number of folder entries that can be read; -1: all

// Replaces the function of the C library.
extern "C" dirent* readdir (DIR* folder)
{
    if (readable != 0)
    {
        readable -= readable > 0;
        return reinterpret_cast<dirent*> (readdir64 (folder));
    }
    errno = EIO;
    return nullptr;
}

// The program looks for leftovers at its start. An error there must not keep it from reading its settings.
TEST (FilesOnADyingDisk, LookingForLeftoversGoesOn)
{
    const auto folder = Tarv::getTempDirectory();
    ASSERT_TRUE (Tarv::createDirectories (folder + "/entry"));
    for (const int count : { 0, 1, 2 })
    {
        readable = count;
        EXPECT_NO_THROW (Tarv::removeLeftoversOf (folder + "/settings.tkss")) << count;
        EXPECT_EQ (readable, 0);
    }
    readable = -1;
}
