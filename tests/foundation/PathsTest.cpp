#include "foundation/Paths.h"

#include <gtest/gtest.h>

TEST (Paths, AreTakenApart)
{
    const struct
    {
        const char* path;
        char separator;
        const char* parent;
        const char* base;
        const char* extension;
        const char* withSeparator;
    } cases[] = {
        { "C:\\a\\b\\", '\\', "C:\\a", "", "", "C:\\a\\b\\" },
        { "C:\\dir.d\\file", '\\', "C:\\dir.d", "file", "", "C:\\dir.d\\file\\" },
        { "C:\\", '\\', "", "", "", "C:\\" },
        { "\\x", '\\', "\\", "x", "", "\\x\\" },
        { "/home/me/a.tar.gz", '/', "/home/me", "a.tar", ".gz", "/home/me/a.tar.gz/" },
        { "/x", '/', "/", "x", "", "/x/" },
        { "/", '/', "", "", "", "/" },
        { "x.txt", '/', "", "x", ".txt", "x.txt/" },
        { "", '/', "", "", "", "/" },
    };

    for (const auto& c : cases)
    {
        EXPECT_EQ (Tarv::parentDirectory (c.path, c.separator), c.parent) << c.path;
        EXPECT_EQ (Tarv::fileBaseName (c.path, c.separator), c.base) << c.path;
        EXPECT_EQ (Tarv::fileExtension (c.path, c.separator), c.extension) << c.path;
        EXPECT_EQ (Tarv::withTrailingBackslash (c.path, c.separator), c.withSeparator) << c.path;
    }
}
