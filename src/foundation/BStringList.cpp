#include "foundation/BStringList.h"

#include "foundation/BInputStream.h"
#include "foundation/CompareText.h"

#include <algorithm>
#include <string_view>

namespace Tarv
{

BStringList::BStringList (const BStringList& other) : list (other.list) {}

BStringList::BStringList (BStringList&& other) noexcept : list (std::move (other.list)) {}

BStringList& BStringList::operator= (const BStringList& other)
{
    if (this != &other)
        list = other.list;
    return *this;
}

BStringList& BStringList::operator= (BStringList&& other) noexcept
{
    if (this != &other)
        list = std::move (other.list);
    return *this;
}

bool BStringList::contains (const BString& text) const
{
    return std::any_of (list.begin(), list.end(),
                        [&] (const BString& element) { return element.equals (text, true); });
}

int BStringList::compareIgnoreCase (const BString& a, const BString& b)
{
    return compareChars (a.c_str(), b.c_str(), true);
}

int BStringList::compare (const BString& a, const BString& b)
{
    return sign (compareChars (a.c_str(), b.c_str()));
}

int BStringList::removeEmpty()
{
    BList<BString> kept;
    for (const auto& element : list)
        if (! element.isEmpty())
            kept.add (element);
    const int removed = list.size() - kept.size();
    if (removed > 0)
        list = std::move (kept);
    return removed;
}

BString BStringList::join() const
{
    size_t size = 0;
    for (const auto& element : list)
        size += element.view().size() + separator.view().size();
    std::string joined;
    joined.reserve (size);
    for (const auto& element : list)
        joined.append (element.view()).append (separator.view());
    return joined;
}

void BStringList::split (const BString& text)
{
    const BString lines = text; // `text` may be an element
    list.clear();
    char state = 0;
    addLines (lines.c_str(), lines.length(), &state);
}

bool BStringList::readLines (BInputStream& stream)
{
    list.clear();
    char state = 0;
    char chunk[4096];
    for (;;)
    {
        const int read = stream.read (chunk, sizeof chunk);
        if (read <= 0)
            return read == 0;
        addLines (chunk, read, &state);
    }
}

// The state is the last byte of the previous chunk. After a CR, an LF at the start of this chunk belongs to
// it. After any byte other than CR and LF, the last element is an unfinished line.
void BStringList::addLines (const char* data, int length, char* state)
{
    if (data == nullptr || length == 0)
        return;

    std::string_view rest =
        length < 0 ? std::string_view (data) : std::string_view (data, static_cast<size_t> (length));
    if (rest.empty())
        return;
    if (*state == '\r' && rest.front() == '\n')
        rest.remove_prefix (1);
    rest = rest.substr (0, rest.find ('\0'));
    bool unfinished = *state != 0 && *state != '\r' && *state != '\n' && ! list.isEmpty();
    *state = rest.empty() ? '\0' : rest.back();

    while (! rest.empty())
    {
        const size_t end = rest.find_first_of ("\r\n");
        const BString line (rest.substr (0, end));
        if (unfinished)
            list[list.size() - 1] += line;
        else
            list.add (line);
        unfinished = false;
        if (end == std::string_view::npos)
            return;
        rest.remove_prefix (end + (rest.substr (end).starts_with ("\r\n") ? 2 : 1));
    }
}

void BStringList::splitCommandLine (const BString& text)
{
    const BString line = text; // `text` may be an element
    list.clear();
    std::string argument;
    const auto finish = [&]
    {
        if (! argument.empty())
            list.add (argument);
        argument.clear();
    };

    bool quoted = false;
    for (const char c : line.view())
    {
        if (c == '"')
            quoted = ! quoted;
        else if (! quoted && static_cast<uint8_t> (c) <= 0x20)
            finish();
        else
            argument += c;
    }
    finish();
}

} // namespace Tarv
