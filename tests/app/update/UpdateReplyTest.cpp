#include "app/update/UpdateReply.h"

#include "app/update/ReleaseNotes.h"

#include <gtest/gtest.h>
#include <string>

TEST (UpdateReply, isReadOrExplained)
{
    const struct
    {
        std::string text;
        const char *version, *error;
    } cases[] = {
        { R"({"status":"ok","downloads":{"Linux":{"version":"1.9.0"}}})", "1.9.0", "" },
        { R"({"status":"error"})", "", "the update server reports an error" },
        { R"({"status":"%s"})", "", "the update server reports an error: %s" },
        { R"({"status":"OK","downloads":{"Windows":{"version":"2.0"}}})", "",
          "there is no download for Linux" },
        { R"({"status":"OK","downloads":{"Linux":{"version":2}}})", "", "there is no download for Linux" },
        { R"({"status":"OK","downloads":{"Linux":{"versi)", "",
          "the update server sent an answer that can't be read" },
        { "[1]", "", "the update server sent an answer that can't be read" },
        { "{}", "", "the update server sent an answer that can't be read" },
        { "", "", "the update server sent an answer that can't be read" },
        { "<html>", "", "the update server sent an answer that can't be read" },
        { std::string (100000, '['), "", "the update server sent an answer that can't be read" },
    };

    for (const auto& [text, version, error] : cases)
    {
        const auto reply = readUpdateReply (text, "Linux");
        EXPECT_EQ (reply.update.version, version) << text.substr (0, 80);
        EXPECT_EQ (reply.error, error) << text.substr (0, 80);
    }
}

TEST (UpdateReply, takesNumbersInEveryForm)
{
    const struct
    {
        const char* text;
        int32_t build;
        int64_t size;
    } cases[] = { { "5", 5, 5 },     { "\"12\"", 12, 12 }, { "true", 1, 1 }, { "7.9", 7, 7 },
                  { "1e300", 0, 0 }, { "-3", -3, 0 },      { "null", 0, 0 }, { "4294967297", 1, 4294967297 },
                  { "\"x\"", 0, 0 } };

    for (const auto& [text, build, size] : cases)
    {
        const auto number = std::string (text);
        const auto update = readUpdateReply (R"({"status":"OK","downloads":{"Linux":{"version":"1","build":)"
                                                 + number + ",\"size\":" + number + "}}}",
                                             "Linux")
                                .update;
        EXPECT_EQ (update.build, build) << text;
        EXPECT_EQ (update.size, size) << text;
    }
}

TEST (UpdateReply, opensSafeAddressesOnly)
{
    for (const char* url : { "https://a/b", "HTTPS://a" })
        EXPECT_EQ (safeDownloadUrl (url), url);
    for (const char* url : { "http://a", "javascript:x", "file:///etc", "$(touch x)", "https", "" })
        EXPECT_EQ (safeDownloadUrl (url), "") << url;
}

TEST (ReleaseNotes, becomePlainText)
{
    const struct
    {
        const char *html, *text;
    } cases[] = {
        { "<p>Fixes:</p><ul><li>Ports</li><li>Log</li></ul>", "Fixes:\n  - Ports\n  - Log\n" },
        { "<ol><li>Faster</li><li>Smaller</li></ol>", "  1. Faster\n  2. Smaller\n" },
        { "<ul><li>A<ul><li>B</li></ul></li><li>C</li></ul>", "  - A\n    - B\n  - C\n" },
        { "See <a href=\"x\">here</a><br>a < b > c", "a  c\n" },
        { "</ul><li>x", "- x\n" },
        { "", "" },
    };

    for (const auto& [html, text] : cases)
        EXPECT_EQ (htmlToPlainText (html), text) << html;

    EXPECT_EQ (formatDownloadSize (5500000), "5.2 MB");
    EXPECT_EQ (formatDownloadSize (104857), "0.0 MB");
    EXPECT_EQ (formatDownloadSize (104858), "0.1 MB");
    EXPECT_EQ (formatDownloadSize (INT64_MAX), "8796093022207.9 MB");
}
