#include "app/update/ReleaseNotes.h"

#include <algorithm>
#include <string>
#include <string_view>

using Tarv::BString;

static std::string withoutTags (std::string_view line)
{
    std::string text;
    bool isTag = false;
    for (const char c : line)
        if (c == '<' || c == '>')
            isTag = c == '<';
        else if (! isTag)
            text += c;
    return text;
}

// Puts each item of a list, and its start and end, on a line of its own.
static BString breakLines (BString text)
{
    for (const char* tag : { "<br>", "<br/>", "<p>", "</p>" })
        text = text.replaceAll (tag, "\n");
    for (const char* tag : { "<li>", "<ul>", "<ol>", "</ul>", "</ol>" })
        text = text.replaceAll (tag, BString ("\n") + tag);
    return text.replaceAll ("</li>", {});
}

BString htmlToPlainText (const BString& html)
{
    const auto broken = breakLines (html);
    auto rest = broken.view();
    std::string result;
    int depth = 0, number = 0; // 0: the list has no numbers.
    while (! rest.empty())
    {
        const auto end = std::min (rest.find_first_of ("\r\n"), rest.size());
        const auto line = rest.substr (0, end);
        rest.remove_prefix (std::min (end + 1, rest.size()));
        const auto has = [line] (std::string_view tag) { return line.find (tag) != std::string_view::npos; };

        if (has ("<ul>"))
            ++depth;
        else if (has ("</ul>"))
            --depth;
        else if (has ("<ol>"))
        {
            ++depth;
            number = 1;
        }
        else if (has ("</ol>"))
        {
            --depth;
            number = 0;
        }

        const auto text = has ("<a ") ? std::string() : withoutTags (line);
        if (text.empty())
            continue;
        if (has ("<li>"))
            result += std::string (static_cast<size_t> (std::max (2 * depth, 0)), ' ')
                      + (number > 0 ? std::to_string (number) + ". " : "- ");
        result += text + "\n";
        if (number > 0)
            ++number;
    }
    return BString (result);
}

BString formatDownloadSize (int64_t bytes)
{
    constexpr int64_t megabyte = 1048576;
    const auto tenths = bytes / megabyte * 10 + bytes % megabyte * 10 / megabyte;
    return BString::fromInt64 (tenths / 10) + "." + BString::fromInt64 (tenths % 10) + " MB";
}
