#include "foundation/system/WindowLookup.h"

#include <string_view>

namespace Tarv
{

using platform::WindowId;

static WindowFunctions windows{ [] (WindowId) { return std::vector<WindowId>(); },
                                [] (WindowId) { return platform::WindowDescription(); },
                                [] (WindowId) { return false; } };

void setWindowFunctions (const WindowFunctions& functions)
{
    windows = functions;
}

static bool hasMeaningInPaths (char c)
{
    return c != 0 && std::string_view ("/[\\]|").find (c) != std::string_view::npos;
}

// Returns the name in the form that paths use.
static BString escaped (const std::string& name)
{
    constexpr int maxCharacters = 500;
    const BString start (BString (name).toWide(), maxCharacters);
    BString text;
    for (const char c : start.view())
    {
        if (hasMeaningInPaths (c))
            text += '\\';
        text += c;
    }
    return text;
}

static BString segmentOf (WindowId window, bool withTitle)
{
    const auto description = windows.describe (window);
    const BString className = description.className.empty() ? "()" : escaped (description.className);
    const BString title = escaped (description.title);
    if (! withTitle || className == "Static" || title.isEmpty() || title == className)
        return className;
    return className + "|" + title;
}

// Returns the name at `position`, including its backslashes, and moves `position` behind it.
static BString readName (const BString& path, int& position)
{
    const char* text = path.c_str();
    const int start = position;
    while (text[position] == '\\' || (text[position] != 0 && ! hasMeaningInPaths (text[position])))
        position += text[position] == '\\' && hasMeaningInPaths (text[position + 1]) ? 2 : 1;
    return path.substring (start, position - start);
}

static WindowId findInside (WindowId parent, const BString& segment, int index)
{
    for (const auto window : windows.children (parent))
        if (segmentOf (window, parent != 0) == segment && index-- == 0)
            return window;
    return 0;
}

WindowId findWindowByPath (const BString& path)
{
    const char* text = path.c_str();
    WindowId found = 0;
    int position = 0;
    do
    {
        if (text[position++] != '/')
            return 0;
        BString segment = readName (path, position);
        if (segment.isEmpty())
            return 0;
        if (text[position] == '|')
            if (const BString title = readName (path, ++position); ! title.isEmpty())
                segment += "|" + title;

        int index = 0;
        if (text[position] == '[')
        {
            const int end = path.indexOfFrom ("]", ++position);
            if (! path.scanIntAt (&index, position, end < 0 ? -1 : end - position))
                return 0;
            position = end < 0 ? path.length() : end + 1;
        }
        found = findInside (found, segment, index);
    } while (found != 0 && text[position] != 0);
    return found;
}

static BString fileName (const BString& path)
{
    return path.substring (path.lastIndexOfChar ('/') + 1);
}

BString getWindowProcessName (WindowId window)
{
    return fileName (windows.describe (window).program);
}

static bool matchesWildcards (const char* text, const char* pattern)
{
    // where to continue after a mismatch: the last "*" then takes one more byte
    const char *behindStar = nullptr, *next = nullptr;
    while (*text != 0)
    {
        if (*pattern == '*')
        {
            behindStar = ++pattern;
            next = text;
        }
        else if (*pattern == '?')
        {
            ++pattern;
            do
                ++text;
            while ((*text & 0xC0) == 0x80); // the rest of the character
        }
        else if (*pattern == *text)
        {
            ++pattern;
            ++text;
        }
        else if (behindStar != nullptr)
        {
            pattern = behindStar;
            text = ++next;
        }
        else
            return false;
    }
    while (*pattern == '*')
        ++pattern;
    return *pattern == 0;
}

WindowId findWindowByProcessName (const BString& name, bool allowWildcards)
{
    for (const auto window : windows.children (0))
    {
        const auto description = windows.describe (window);
        if (description.owned || ! (description.visible || description.minimised))
            continue;
        const BString process = fileName (description.program);
        if (! process.isEmpty()
            && (allowWildcards ? matchesWildcards (process.c_str(), name.c_str()) : process == name))
            return window;
    }
    return 0;
}

bool bringWindowToFront (WindowId window)
{
    return window != 0 && windows.activate (window);
}

} // namespace Tarv
