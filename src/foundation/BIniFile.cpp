#include "foundation/BIniFile.h"

#include "foundation/BOutputStream.h"
#include "foundation/ErrorMessageCallback.h"
#include "foundation/Files.h"
#include "foundation/Paths.h"
#include "platform/system.h"

#include <chrono>
#include <cstring>
#include <filesystem>
#include <limits>
#include <system_error>
#include <thread>
#include <vector>

namespace Tarv
{

static bool isBlank (char c)
{
    return c > 0 && c <= ' ';
}

static const char* skipBlanks (const char* text)
{
    while (isBlank (*text))
        ++text;
    return text;
}

// The text without the blanks around it. False when nothing is left, or when it holds a forbidden byte.
static bool normalize (const char* text, const char* end, const char* forbidden, BString& normalized)
{
    while (text < end && isBlank (*text))
        ++text;
    while (text < end && isBlank (end[-1]))
        --end;
    if (text == end)
        return false;
    for (const auto* c = text; c < end; ++c)
        if (std::strchr (forbidden, *c) != nullptr)
            return false;

    normalized = BString (text, static_cast<int> (end - text));
    return true;
}

static bool normalize (const BString& text, const char* forbidden, BString& normalized)
{
    return normalize (text.c_str(), text.c_str() + text.length(), forbidden, normalized);
}

//==============================================================================
bool BIniSection::normalizeKey (const BString& key, BString& normalized)
{
    return normalize (key, "\"=[]\r\n", normalized);
}

bool BIniSection::getValue (const BString& key, BString& value) const
{
    BString normalized;
    if (! normalizeKey (key, normalized))
        return false;
    const auto found = values.find (normalized);
    if (found == values.end())
        return false;
    value = found->second;
    return true;
}

BString BIniSection::getString (const BString& key) const
{
    BString value;
    getValue (key, value);
    return value;
}

bool BIniSection::readInt (const BString& text, int& number)
{
    int64_t value = 0;
    if (! parseIntChars (text.c_str(), &value) || value < std::numeric_limits<int>::min()
        || value > std::numeric_limits<int>::max())
        return false;
    number = static_cast<int> (value);
    return true;
}

bool BIniSection::readBool (const char* text, bool& flag)
{
    if (*text == 0 || std::strchr ("0FNfn1TYty", *text) == nullptr)
        return false;
    flag = std::strchr ("1TYty", *text) != nullptr;
    return true;
}

int BIniSection::getInt (const BString& key, int defaultValue) const
{
    int number = 0;
    return readInt (getString (key), number) ? number : defaultValue;
}

bool BIniSection::getBool (const BString& key, bool defaultValue) const
{
    bool flag = false;
    return readBool (skipBlanks (getString (key).c_str()), flag) ? flag : defaultValue;
}

bool BIniSection::hasKey (const BString& key) const
{
    BString value;
    return getValue (key, value);
}

bool BIniSection::setString (const BString& key, const BString& value)
{
    BString normalized;
    if (! normalizeKey (key, normalized))
        return false;

    // A line break would let the value, which may come from another computer, write lines of its own.
    values[normalized] = value.replaceAll ("\r", " ").replaceAll ("\n", " ");
    return true;
}

bool BIniSection::removeKey (const BString& key)
{
    BString normalized;
    return normalizeKey (key, normalized) && values.erase (normalized) > 0;
}

bool BIniSection::addLine (const BString& line, bool overwrite)
{
    const auto* start = skipBlanks (line.c_str());
    const auto* equalSign = std::strchr (start, '=');
    if (*start == ';' || std::strncmp (start, "//", 2) == 0 || equalSign == nullptr)
        return false;

    BString key;
    if (! normalize (start, equalSign, "\"[]\r\n", key) || (! overwrite && values.contains (key)))
        return false;
    return setString (key, equalSign + 1);
}

//==============================================================================
bool BIniFile::normalizeName (const BString& name, BString& normalized)
{
    return normalize (name, "\"[]\r\n", normalized);
}

void BIniFile::clear()
{
    sections.clear();
    headerComment.clear();
    isXml = false;
    isJson = false;
}

bool BIniFile::loadFile()
{
    int size = 0;
    const auto bytes = readFileToBuffer (path, &size);
    if (bytes == nullptr)
    {
        clear();
        return false;
    }

    BStringList lines;
    char state = 0;
    lines.addLines (reinterpret_cast<const char*> (bytes.get()), size, &state);
    return parseLines (lines);
}

// A header line "[name]"; what follows the bracket doesn't count.
static bool readHeader (const char* line, BString& name)
{
    line = skipBlanks (line);
    const auto* end = std::strchr (line, ']');
    return *line == '[' && end != nullptr && normalize (line + 1, end, "\"[\r\n", name);
}

namespace
{
enum class Format
{
    ini,
    xml,
    json
};
}

static Format detectFormat (const std::vector<const char*>& lines)
{
    bool isFirst = true;
    for (const auto* line : lines)
    {
        const auto text = BString (line).trim();
        if (text.isEmpty() || text.startsWith (";") || text.startsWith ("//"))
            continue;
        if (isFirst && text.startsWith ("<"))
            return Format::xml;
        isFirst = false;

        if (text.startsWith ("{"))
            return Format::json;
        if (text.startsWith ("["))
        {
            BString name;
            if (readHeader (text.c_str(), name) && name.indexOf ("{") < 0)
                return Format::ini;
            const bool isList = ! text.endsWith ("]") || text.indexOf ("\"") >= 0 || text.indexOf ("{") >= 0;
            return isList ? Format::json : Format::ini;
        }
    }
    return Format::ini;
}

bool BIniFile::parseLines (const BStringList& lineList)
{
    clear();

    std::vector<const char*> lines;
    lines.reserve (static_cast<size_t> (lineList.list.size()));
    for (const auto& line : lineList.list)
        lines.push_back (line.c_str());
    if (! lines.empty() && std::strncmp (lines[0], "\xEF\xBB\xBF", 3) == 0)
        lines[0] += 3; // The byte-order mark.

    const auto format = detectFormat (lines);
    isXml = format == Format::xml;
    isJson = format == Format::json;
    if (format != Format::ini)
        return false;

    BIniSection* current = nullptr;
    for (const auto* line : lines)
    {
        BString name;
        if (*skipBlanks (line) != '[')
        {
            if (current != nullptr)
                current->addLine (line, true);
        }
        else if (readHeader (line, name))
            current = &sections[name];
    }
    return true;
}

//==============================================================================
// Hands every line of the text to a function, which returns false to end it.
template <typename Sections, typename Function>
static bool forEachLine (const Sections& sections, const BString& excludedSection, Function&& takeLine)
{
    for (const auto& [name, section] : sections)
    {
        if (section.isEmpty() || (! excludedSection.isEmpty() && name.equals (excludedSection, true)))
            continue;
        if (! takeLine ("[" + name + "]"))
            return false;
        for (const auto& [key, value] : section)
            if (! takeLine (key + "=" + value))
                return false;
        if (! takeLine (BString()))
            return false;
    }
    return true;
}

bool BIniFile::write (BOutputStream& stream) const
{
    if (! headerComment.isEmpty())
    {
        const char last = headerComment.c_str()[headerComment.length() - 1];
        if (! stream.writeText (last == '\n' || last == '\r' ? headerComment : headerComment + "\n"))
            return false;
    }
    return forEachLine (sections, {}, [&] (const BString& line) { return stream.writeText (line + "\n"); });
}

void BIniFile::toLines (BStringList& lines, const BString& excludedSection) const
{
    lines.split (headerComment);
    forEachLine (sections, excludedSection,
                 [&] (const BString& line)
                 {
                     lines.list.add (line);
                     return true;
                 });
}

// Opens a new file beside the one at `path`, so that it can take its place in one step.
static bool openTemporaryFile (const BString& path, BFileOutputStream& stream)
{
    for (int attempt = 1; attempt <= 5; ++attempt)
    {
        stream.setFile (makeTempFileName (path));
        if (stream.open ("wbx"))
            return true;
        std::this_thread::sleep_for (std::chrono::milliseconds (5 * attempt));
    }
    return false;
}

bool BIniFile::save()
{
    createDirectories (parentDirectory (path));

    BFileOutputStream stream;
    if (! openTemporaryFile (path, stream))
        return false;

    // The disk must have the new text before its name changes: after a power cut the name may be the new
    // one and the text still missing.
    const std::filesystem::path temporary (stream.getPath().c_str()), target (path.c_str());
    std::error_code error;
    const bool written = write (stream) && platform::flushToDisk (stream.getFile());
    if (! stream.close() || ! written)
    {
        std::filesystem::remove (temporary, error);
        debugPrintf (2, "inifile: cannot write to temp file: %s", stream.getPath().c_str());
        return false;
    }

    const auto old = std::filesystem::status (target, error);
    if (std::filesystem::is_regular_file (old))
        std::filesystem::permissions (temporary, old.permissions(), error);

    std::filesystem::rename (temporary, target, error);
    if (! error)
        return true;
    std::filesystem::remove (temporary, error);
    debugPrintf (2, "inifile: could not rename temp file to: %s", path.c_str());
    return false;
}

//==============================================================================
void BIniFile::getSectionNames (BStringList& names) const
{
    names.list.clear();
    for (const auto& [name, section] : sections)
        names.list.add (name);
}

bool BIniFile::isEmpty() const
{
    for (const auto& [name, section] : sections)
        if (! section.isEmpty())
            return false;
    return true;
}

const BIniSection& BIniFile::getSection (const BString& name, bool* found) const
{
    static const auto& none = *new BIniSection;
    BString normalized;
    const auto position = normalizeName (name, normalized) ? sections.find (normalized) : sections.end();
    if (found != nullptr)
        *found = position != sections.end();
    return position != sections.end() ? position->second : none;
}

BIniSection* BIniFile::getOrCreateSection (const BString& name)
{
    BString normalized;
    return normalizeName (name, normalized) ? &sections[normalized] : nullptr;
}

bool BIniFile::removeSection (const BString& name)
{
    BString normalized;
    return normalizeName (name, normalized) && sections.erase (normalized) > 0;
}

bool BIniFile::hasKey (const BString& section, const BString& key) const
{
    return getSection (section).hasKey (key);
}

BString BIniFile::getString (const BString& section, const BString& key, const BString& defaultValue) const
{
    BString value;
    return getSection (section).getValue (key, value) ? value : defaultValue;
}

void BIniFile::setString (const BString& section, const BString& key, const BString& value)
{
    auto* target = getOrCreateSection (section);
    if (target != nullptr && ! target->setString (key, value) && target->isEmpty())
        removeSection (section);
}

void BIniFile::setInt (const BString& section, const BString& key, int value)
{
    setString (section, key, BString::fromInt (value));
}

void BIniFile::setBool (const BString& section, const BString& key, bool value)
{
    setString (section, key, value ? "1" : "0");
}

bool BIniFile::removeKey (const BString& section, const BString& key)
{
    BString normalized;
    const auto position = normalizeName (section, normalized) ? sections.find (normalized) : sections.end();
    if (position == sections.end() || ! position->second.removeKey (key))
        return false;
    if (position->second.isEmpty())
        sections.erase (position);
    return true;
}

} // namespace Tarv
