// Comparison, search, and copies with parts taken out or replaced.

#include "foundation/BString.h"
#include "foundation/CompareText.h"

#include <algorithm>
#include <string_view>

namespace Tarv
{

namespace
{

constexpr size_t nowhere = std::string_view::npos;

bool sameIgnoringCase (char a, char b)
{
    return lowerCase (a) == lowerCase (b);
}

bool same (std::string_view a, std::string_view b, bool ignoreCase)
{
    return ignoreCase ? std::equal (a.begin(), a.end(), b.begin(), b.end(), sameIgnoringCase) : a == b;
}

size_t find (std::string_view text, std::string_view sub, size_t start, bool ignoreCase)
{
    if (sub.empty() || start > text.size())
        return nowhere;
    if (! ignoreCase)
        return text.find (sub, start);
    const auto found = std::search (text.begin() + static_cast<ptrdiff_t> (start), text.end(), sub.begin(),
                                    sub.end(), sameIgnoringCase);
    return found != text.end() ? static_cast<size_t> (found - text.begin()) : nowhere;
}

int toIndex (size_t found)
{
    return found != nowhere ? static_cast<int> (found) : -1;
}

BString mapped (const BString& text, char (*map) (char))
{
    std::string result (text.view());
    std::transform (result.begin(), result.end(), result.begin(), map);
    return result;
}

bool isWordSeparator (char c)
{
    return c >= 0x20 && c < 0x7F && ! isDigit (c) && ! isLetter (c);
}

// Compares numbers of any length. Without leading zeros, the longer one is larger.
int compareDigits (std::string_view a, std::string_view b)
{
    a.remove_prefix (std::min (a.find_first_not_of ('0'), a.size()));
    b.remove_prefix (std::min (b.find_first_not_of ('0'), b.size()));
    if (a.size() != b.size())
        return a.size() < b.size() ? -1 : 1;
    return sign (a.compare (b));
}

constexpr std::string_view digits = "0123456789";

// Removes the first characters from the text and returns them: either the digits or everything before the
// first digit.
std::string_view takeRun (std::string_view& text, bool ofDigits)
{
    const size_t end = ofDigits ? text.find_first_not_of (digits) : text.find_first_of (digits);
    const auto run = text.substr (0, end);
    text.remove_prefix (run.size());
    return run;
}

} // namespace

std::strong_ordering operator<=> (const BString& a, const BString& b)
{
    return a.view() <=> b.view();
}

bool BString::equals (const BString& other, bool ignoreCase) const
{
    return buffer == other.buffer || same (view(), other.view(), ignoreCase);
}

bool BString::equalsChars (const char* text) const
{
    return view() == (text != nullptr ? text : "");
}

int BString::compareNatural (const BString& other, bool ignoreCase) const
{
    auto a = view();
    auto b = other.view();
    while (! a.empty() && ! b.empty())
    {
        const char* const restA = a.data();
        const char* const restB = b.data();
        const auto textA = takeRun (a, false);
        const auto textB = takeRun (b, false);
        if (textA.size() != textB.size() || a.empty() || b.empty())
            return sign (compareChars (restA, restB, ignoreCase));
        if (! textA.empty())
            if (const int order = compareChars (restA, restB, ignoreCase, static_cast<int> (textA.size())))
                return sign (order);
        if (const int order = compareDigits (takeRun (a, true), takeRun (b, true)))
            return sign (order);
    }
    return static_cast<int> (! a.empty()) - static_cast<int> (! b.empty());
}

int BString::indexOf (const BString& sub, bool ignoreCase) const
{
    return indexOfFrom (sub, 0, ignoreCase);
}

int BString::indexOfFrom (const BString& sub, int start, bool ignoreCase) const
{
    return start >= 0 ? toIndex (find (view(), sub.view(), static_cast<size_t> (start), ignoreCase)) : -1;
}

int BString::lastIndexOfChar (char c) const
{
    return toIndex (view().rfind (c));
}

int BString::lastIndexOf (const BString& sub) const
{
    return sub.isEmpty() ? -1 : toIndex (view().rfind (sub.view()));
}

bool BString::startsWith (const char* prefix, bool ignoreCase) const
{
    const std::string_view start (prefix != nullptr ? prefix : "");
    return ! start.empty() && same (view().substr (0, start.size()), start, ignoreCase);
}

bool BString::endsWith (const BString& suffix, bool ignoreCase) const
{
    return ! suffix.isEmpty() && suffix.length() <= length()
           && same (view().substr (static_cast<size_t> (length() - suffix.length())), suffix.view(),
                    ignoreCase);
}

bool BString::containsWord (const BString& word) const
{
    const auto text = view();
    for (size_t at = 0; (at = find (text, word.view(), at, false)) != nowhere; ++at)
    {
        const size_t end = at + static_cast<size_t> (word.length());
        if ((at == 0 || isWordSeparator (text[at - 1]))
            && (end == text.size() || isWordSeparator (text[end])))
            return true;
    }
    return false;
}

bool BString::isOption (const char* name) const
{
    auto option = view();
    if (option.starts_with ("--"))
        option.remove_prefix (2);
    else if (option.starts_with ('-') || option.starts_with ('/'))
        option.remove_prefix (1);
    else
        return false;
    return same (option, name != nullptr ? name : "", true);
}

BString BString::lowerCase() const
{
    return mapped (*this, Tarv::lowerCase);
}

BString BString::upperCase() const
{
    return mapped (*this, Tarv::upperCase);
}

BString BString::nextToken (int* pos, char separator) const
{
    const int start = *pos;
    if (start < 0 || start >= length())
    {
        *pos = length();
        return {};
    }
    const size_t end = view().find (separator, static_cast<size_t> (start));
    *pos = end != nowhere ? static_cast<int> (end) + 1 : length();
    return end != nowhere ? substring (start, static_cast<int> (end) - start) : substring (start);
}

BString BString::replaceAll (const BString& search, const BString& replacement, bool ignoreCase) const
{
    const auto text = view();
    size_t found = find (text, search.view(), 0, ignoreCase);
    if (found == nowhere)
        return *this;

    std::string result;
    result.reserve (text.size() + 4 * static_cast<size_t> (search.length()));
    size_t done = 0;
    for (; found != nowhere; found = find (text, search.view(), done, ignoreCase))
    {
        result.append (text, done, found - done).append (replacement.view());
        done = found + static_cast<size_t> (search.length());
    }
    return result.append (text, done);
}

BString BString::replaceFirst (const BString& search, const BString& replacement) const
{
    const int found = indexOf (search);
    return found < 0 ? *this : substring (0, found) + replacement + substring (found + search.length());
}

BString BString::trim() const
{
    const auto text = view();
    const auto start = std::find_if_not (text.begin(), text.end(), isBlank);
    const auto end = std::find_if_not (text.rbegin(), std::make_reverse_iterator (start), isBlank).base();
    return substring (static_cast<int> (start - text.begin()), static_cast<int> (end - start));
}

BString BString::quoted() const
{
    const auto text = view();
    const bool opened = text.starts_with ('"');
    const bool closed = text.ends_with ('"');
    if (opened && closed)
        return *this;
    return (opened ? "" : "\"") + *this + (closed ? "" : "\"");
}

BString BString::unquoted() const
{
    BString trimmed = trim();
    const auto text = trimmed.view();
    if (text.size() >= 2 && (text.front() == '"' || text.front() == '\'') && text.front() == text.back())
        return trimmed.substring (1, trimmed.length() - 2);
    return trimmed;
}

BString BString::withoutSuffix (const BString& suffix, bool ignoreCase) const
{
    return endsWith (suffix, ignoreCase) ? substring (0, length() - suffix.length()) : *this;
}

int BString::unescape (uint8_t* bytes, int bufferSize, bool dropZeros) const
{
    constexpr std::string_view names = "0abfnrtv";
    constexpr std::string_view values ("\0\a\b\f\n\r\t\v", names.size());

    const auto isHexOrBlank = [] (char c) { return isBlank (c) || hexDigit (c) >= 0; };

    const auto text = view();
    int written = 0;
    for (size_t i = 0; i < text.size() && written < bufferSize; ++i)
    {
        auto byte = static_cast<uint8_t> (text[i]);
        if (text[i] == '\\')
        {
            if (++i == text.size())
                break;
            byte = static_cast<uint8_t> (text[i]);
            if (const size_t name = names.find (text[i]); name != nowhere)
            {
                byte = static_cast<uint8_t> (values[name]);
            }
            else if (text[i] == 'x' && i + 2 < text.size() && isHexOrBlank (text[i + 1])
                     && isHexOrBlank (text[i + 2]))
            {
                byte = static_cast<uint8_t> (substring (static_cast<int> (i) + 1, 2).hexToInt (0));
                i += 2;
            }
        }
        if (byte != 0 || ! dropZeros)
            bytes[written++] = byte;
    }
    return written;
}

} // namespace Tarv
