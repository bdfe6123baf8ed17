#include "foundation/Json.h"

#include "foundation/CompareText.h"
#include "foundation/TextFile.h"
#include "foundation/Utf8.h"

#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>
#include <locale>
#include <sstream>
#include <string>
#include <string_view>
#include <unordered_map>

namespace Tarv
{

namespace
{

// Letters after a backslash, and the characters that they stand for.
constexpr std::string_view escapeNames = "abtnfr";
constexpr std::string_view escapeValues = "\a\b\t\n\f\r";

// Reads one character of a text that ends with a NUL. Returns 0 only at that NUL.
uint32_t takeCharacter (const char*& p)
{
    uint32_t codePoint = 0;
    const int used = utf8Decode (reinterpret_cast<const uint8_t*> (p), 4, &codePoint);
    p += used;
    return used > 0 && codePoint == 0 ? 0xFFFD : codePoint;
}

bool isSpace (char c)
{
    return c == ' ' || (c >= 9 && c <= 13);
}

// Like strtod, but with a decimal point in every locale.
double readDouble (const char*& p)
{
    double value = 0;
    const auto result = std::from_chars (p, p + std::strspn (p, "0123456789+-.eE"), value);
    if (result.ec == std::errc::result_out_of_range)
    {
        std::istringstream stream (std::string (p, result.ptr));
        stream.imbue (std::locale::classic());
        stream >> value;
        if (value == std::numeric_limits<double>::max())
            value = std::numeric_limits<double>::infinity();
    }
    p = result.ptr;
    return value;
}

} // namespace

class JsonReader
{
public:
    explicit JsonReader (const char* text) : p (text) {}

    const char* position() const { return p; }

    JSONError takeError() { return std::move (error); }

    void readDocument (BVar& value)
    {
        skipBlanks();
        value = BVar();
        if (*p == '[' || *p == '{')
        {
            readValue (value, 1);
        }
        else if (*p != 0)
        {
            takeCharacter (p);
            failAt (p, "Expected '{' or '['");
        }
    }

    void readWholeText (BVar& value)
    {
        if (! readValue (value, 1))
            return;
        skipBlanks();
        if (*p != 0)
            failAt (p, "unexpected trailing text");
    }

private:
    static constexpr int deepest = 500;

    const char* p;
    JSONError error;

    void skipBlanks()
    {
        while (isSpace (*p))
            ++p;
    }

    bool take (char c)
    {
        if (*p != c)
            return false;
        ++p;
        return true;
    }

    bool takeWord (std::string_view word)
    {
        if (std::strncmp (p, word.data(), word.size()) != 0)
            return false;
        p += word.size();
        return true;
    }

    bool fail (const BString& message)
    {
        error = { 1, message };
        return false;
    }

    bool failAt (const char* place, const char* message)
    {
        return fail (BString::format ("%s: \"%s\"", message, cutUtf8 (BString (place, 24), 20).c_str()));
    }

    bool readValue (BVar& value, int depth)
    {
        skipBlanks();
        value = BVar();
        const char* const start = p;
        switch (*p)
        {
            case '"':
            case '\'':
            {
                BString text;
                const bool good = readText (text);
                value = text;
                return good;
            }
            case '-':
                ++p;
                skipBlanks();
                return isDigit (*p) ? readNumber (value, true) : failAt (p, "Syntax error");
            case '[':
            case '{':
                if (depth > deepest)
                    return failAt (p, "Syntax error");
                return *p++ == '[' ? readArray (value, depth) : readObject (value, depth);
            default:
                if (isDigit (*p))
                    return readNumber (value, false);
                if (takeWord ("true"))
                    value = true;
                else if (takeWord ("false"))
                    value = false;
                else if (takeWord ("null"))
                    value = BVar::null();
                else
                    return failAt (start, "Syntax error");
                return true;
        }
    }

    bool readNumber (BVar& value, bool negative)
    {
        const char* const start = p;
        uint64_t magnitude = 0;
        for (; isDigit (*p); ++p)
            magnitude = magnitude * 10 + static_cast<unsigned> (*p - '0');
        if (*p == '.' || *p == 'e' || *p == 'E')
        {
            p = start;
            const double number = readDouble (p);
            value = negative ? -number : number;
            return true;
        }
        if (! isSpace (*p) && *p != 0 && *p != ',' && *p != ']' && *p != '}')
            return failAt (start, "Syntax error in number");

        const auto number = static_cast<int64_t> (negative ? 0 - magnitude : magnitude);
        if (magnitude < 0x80000000)
            value = static_cast<int> (number);
        else
            value = number;
        return true;
    }

    // Reads a text. `p` must point to its opening quote.
    bool readText (BString& text)
    {
        const char quote = *p++;
        std::string read;
        bool good = true;
        while (good && ! take (quote))
        {
            uint32_t codePoint = 0;
            good = take ('\\') ? readEscape (codePoint) : (codePoint = takeCharacter (p), true);
            if (good && codePoint == 0)
                good = fail ("Unexpected end-of-input in string constant");
            char bytes[4];
            read.append (bytes, static_cast<size_t> (utf8Encode (codePoint, bytes)));
        }
        text = read;
        return good;
    }

    // Reads what follows a backslash.
    bool readEscape (uint32_t& codePoint)
    {
        const size_t name = *p != 0 ? escapeNames.find (*p) : std::string_view::npos;
        codePoint = takeCharacter (p);
        if (name != std::string_view::npos)
            codePoint = static_cast<uint8_t> (escapeValues[name]);
        if (codePoint != 'u')
            return true;

        if (! readFourDigits (codePoint))
            return fail ("Syntax error in unicode escape sequence");
        const char* const behind = p;
        uint32_t low = 0;
        if (codePoint >= 0xD800 && codePoint < 0xDC00 && takeWord ("\\u") && readFourDigits (low)
            && low >= 0xDC00 && low < 0xE000)
            codePoint = 0x10000 + ((codePoint - 0xD800) << 10) + (low - 0xDC00);
        else
            p = behind;
        return true;
    }

    bool readFourDigits (uint32_t& codePoint)
    {
        codePoint = 0;
        for (int i = 0; i < 4; ++i, ++p)
        {
            const int digit = hexDigit (*p);
            if (digit < 0)
                return false;
            codePoint = codePoint * 16 + static_cast<uint32_t> (digit);
        }
        return true;
    }

    bool readArray (BVar& value, int depth)
    {
        value = BVar::makeArray();
        auto& elements = value.compound->elements;
        for (;;)
        {
            skipBlanks();
            if (take (']'))
                return true;
            if (*p == 0)
                return fail ("Unexpected end-of-input in array declaration");
            elements.add ({});
            if (! readValue (elements[elements.size() - 1], depth + 1))
                return false;
            skipBlanks();
            if (! take (',') && *p != ']')
                return failAt (p, "Expected object array item, but found");
        }
    }

    bool readObject (BVar& value, int depth)
    {
        static constexpr auto badMember = "Expected object member declaration, but found";

        value = BVar::makeObject();
        auto& names = value.compound->names;
        auto& elements = value.compound->elements;
        std::unordered_map<std::string_view, int> places; // indices of `names`, whose texts never move
        for (;;)
        {
            skipBlanks();
            if (take ('}'))
                return true;
            if (*p == 0)
                return fail ("Unexpected end-of-input in object declaration");
            const char* const start = p;
            if (*p != '"')
                return failAt (p, badMember);
            BString name;
            if (! readText (name))
                return false;
            if (name.isEmpty())
                return failAt (start, badMember);
            skipBlanks();
            if (! take (':'))
                return failAt (p, "Expected ':', but found");

            const auto [place, isNew] = places.try_emplace (name.view(), names.size());
            if (isNew)
            {
                names.add (name);
                elements.add ({});
            }
            if (! readValue (elements[place->second], depth + 1))
                return false;
            skipBlanks();
            if (! take (',') && *p != '}')
                return failAt (p, badMember);
        }
    }
};

JSONError parseJSON (const char** cursor, BVar* value)
{
    JsonReader reader (*cursor);
    reader.readDocument (*value);
    *cursor = reader.position();
    return reader.takeError();
}

JSONError parseJSON (const BString& text, BVar* value)
{
    const BString held = text; // `text` may be a part of the value
    const char* cursor = held.c_str();
    return parseJSON (&cursor, value);
}

JSONError parseJSONText (const BString& text, BVar* value)
{
    const BString held = text;
    JsonReader reader (held.c_str());
    reader.readWholeText (*value);
    return reader.takeError();
}

JSONError readJSONFile (const BString& path, BVar* value)
{
    BString text;
    if (! readTextFile (path, &text))
        return { 2, BString::format ("error reading file: %s", path.c_str()) };
    return parseJSON (text, value);
}

BVar BVar::fromJSON (const BString& text)
{
    BVar value;
    return parseJSON (text, &value).code == 0 ? value : BVar();
}

namespace
{

class JsonWriter
{
public:
    explicit JsonWriter (int flags) : multiLine ((flags & 1) == 0), tight ((flags & 5) != 0) {}

    BString take() { return text; }

    void write (const BVar& value, int indent)
    {
        switch (value.getType())
        {
            case BVar::Undefined:
            case BVar::Int:
            case BVar::Int64:
                text += value.toString().view();
                break;
            case BVar::Bool:
                text += value.toBool() ? "true" : "false";
                break;
            case BVar::Double:
                text += std::isfinite (value.getDouble()) ? value.toString().view() : "null";
                break;
            case BVar::String:
                writeText (value.getText());
                break;
            case BVar::Array:
                writeElements (value, indent, '[', ']');
                break;
            case BVar::Object:
                writeElements (value, indent, '{', '}');
                break;
            default:
                text += "null";
        }
    }

private:
    static constexpr auto lineEnd = "\r\n";

    const bool multiLine;
    const bool tight;
    std::string text;

    void writeElements (const BVar& value, int indent, char open, char close)
    {
        const auto& elements = value.getElements();
        text += open;
        if (multiLine && ! elements.isEmpty())
            text += lineEnd;
        for (int i = 0; i < elements.size(); ++i)
        {
            if (multiLine)
                text.append (static_cast<size_t> (indent) + 2, ' ');
            if (value.isObject())
            {
                writeName (value.getNames()[i]);
                text += tight ? ":" : " : ";
            }
            write (elements[i], indent + 2);
            const bool last = i + 1 == elements.size();
            if (! last)
                text += ',';
            if (last ? multiLine : ! tight)
                text += lineEnd;
        }
        if (multiLine && ! elements.isEmpty())
            text.append (static_cast<size_t> (indent), ' ');
        text += close;
    }

    // Unlike in texts, bytes from 0x80 on stay as they are.
    void writeName (const BString& name)
    {
        text += '"';
        for (const char c : name.view())
            if (c >= 0)
                writeCharacter (static_cast<uint32_t> (c));
            else
                text += c;
        text += '"';
    }

    void writeText (const BString& value)
    {
        text += '"';
        for (const char* p = value.c_str(); const uint32_t codePoint = takeCharacter (p);)
            writeCharacter (codePoint);
        text += '"';
    }

    void writeCharacter (uint32_t codePoint)
    {
        if (codePoint >= 0x10000)
        {
            writeCode (0xD7C0 + (codePoint >> 10));
            writeCode (0xDC00 + (codePoint & 0x3FF));
            return;
        }
        if (codePoint < 0x20 || codePoint > 0x7E)
        {
            const size_t name =
                codePoint < 0x20 ? escapeValues.find (static_cast<char> (codePoint)) : std::string_view::npos;
            if (name == std::string_view::npos)
                writeCode (codePoint);
            else
                (text += '\\') += escapeNames[name];
            return;
        }
        if (codePoint == '"' || codePoint == '\\')
            text += '\\';
        text += static_cast<char> (codePoint);
    }

    void writeCode (uint32_t unit) { text += BString::format ("\\u%04X", unit).view(); }
};

} // namespace

BString BVar::toJSON (int flags) const
{
    JsonWriter writer (flags);
    writer.write (*this, 0);
    return writer.take();
}

} // namespace Tarv
