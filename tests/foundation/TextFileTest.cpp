#include "foundation/TextFile.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <unistd.h>

using Tarv::BString;

TEST (TextFile, IsReadInEveryEncoding)
{
    using namespace std::string_literals;
    const std::pair<std::string, const char*> cases[] = {
        { "", "" },
        { "plain \xE9"s, "plain \xE9" },
        { "\xEF\xBB\xBFx\u00E9"s, "x\u00E9" },
        { "\xFF\xFE"s, "" },
        { "\xFF\xFE\xE9\x00=\xD8\x00\xDE"s, "\u00E9\U0001F600" },
        { "\xFE\xFF\x00\xE9\xD8=\xDE\x00"s, "\u00E9\U0001F600" },
        { "\xFF\xFE\x00\x00\xE9\x00\x00\x00\x00\xF6\x01\x00"s, "\u00E9\U0001F600" },
        { "\x00\x00\xFE\xFF\x00\x00\x00\xE9\x00\x01\xF6\x00"s, "\u00E9\U0001F600" },
        { "\xFF\xFE\x41\x00\x42"s, "AB" }, // cut off within a character
        { "\xFF"s, "\xFF" },
    };
    const BString path = (std::filesystem::temp_directory_path() / "t\u00E9xt.txt").string();
    for (const auto& [bytes, expected] : cases)
    {
        std::ofstream (path.c_str(), std::ios::binary) << bytes;
        BString text ("old");
        EXPECT_TRUE (Tarv::readTextFile (path, &text));
        EXPECT_EQ (text, expected) << BString::hexDump (bytes.data(), static_cast<int> (bytes.size()));
    }
}

TEST (TextFile, RefusesWhatIsNoFileOrTooLarge)
{
    const auto folder = std::filesystem::temp_directory_path();
    const auto huge = folder / "huge";
    std::ofstream (huge) << "x";
    std::filesystem::resize_file (huge, 0x7FFFFFFC);
    BString text;
    for (const auto& path : { folder, folder / "missing", huge })
        EXPECT_FALSE (Tarv::readTextFile (path.string(), &text)) << path;
}
