#include "platform/linux/network/dns_packet.h"

#include "platform/linux/system/printable_text.h"

#include <algorithm>
#include <map>

namespace platform::dns
{
namespace
{

constexpr uint16_t classInternet = 1, classAny = 255, flushBit = 0x8000;
constexpr uint16_t responseFlags = 0x8400, truncatedFlag = 0x0200;
constexpr size_t longestName = 255, headerSize = 12;

char toLower (char letter)
{
    return letter >= 'A' && letter <= 'Z' ? static_cast<char> (letter + 32) : letter;
}

bool isSameLabel (const std::string& one, const std::string& other)
{
    return std::equal (one.begin(), one.end(), other.begin(), other.end(),
                       [] (char a, char b) { return toLower (a) == toLower (b); });
}

// Joins the labels before a service type to one label. They are the name of an instance, which may contain
// dots, and some programs split it there.
Name joinInstance (Name name)
{
    const auto isServiceLabel = [&] (size_t fromEnd)
    { return name[name.size() - fromEnd].starts_with ('_'); };
    if (name.size() <= 4 || ! isServiceLabel (2) || ! isServiceLabel (3))
        return name;
    const auto type = name.end() - 3;
    return { toText (Name (name.begin(), type)), type[0], type[1], type[2] };
}

class Writer
{
public:
    explicit Writer (bool shortenNames) : isShortening (shortenNames) {}

    void put16 (size_t value)
    {
        bytes.push_back (static_cast<uint8_t> (value >> 8));
        bytes.push_back (static_cast<uint8_t> (value));
    }

    void put32 (uint32_t value)
    {
        put16 (value >> 16);
        put16 (value & 0xFFFF);
    }

    void putString (const std::string& text)
    {
        const auto length = std::min<size_t> (text.size(), 255);
        bytes.push_back (static_cast<uint8_t> (length));
        bytes.insert (bytes.end(), text.begin(), text.begin() + static_cast<std::ptrdiff_t> (length));
    }

    void putName (const Name& name)
    {
        for (auto label = name.begin(); label != name.end(); ++label)
        {
            if (isShortening)
            {
                const auto known = places.find (Name (label, name.end()));
                if (known != places.end())
                    return put16 (0xC000 | known->second);
                if (bytes.size() < 0x4000)
                    places.emplace (Name (label, name.end()), bytes.size());
            }
            putString (label->substr (0, longestLabel));
        }
        bytes.push_back (0);
    }

    void putData (const Record& record)
    {
        switch (record.type)
        {
            case typeA:
                bytes.insert (bytes.end(), record.address.begin(), record.address.begin() + 4);
                break;
            case typeAaaa:
                bytes.insert (bytes.end(), record.address.begin(), record.address.end());
                break;
            case typePtr:
                putName (record.target);
                break;
            case typeSrv:
                put16 (record.priority);
                put16 (record.weight);
                put16 (record.port);
                putName (record.target);
                break;
            case typeTxt:
                for (const auto& text : record.strings)
                    putString (text);
                if (record.strings.empty())
                    bytes.push_back (0);
                break;
            default:
                break;
        }
    }

    void putRecord (const Record& record)
    {
        putName (record.name);
        put16 (record.type);
        put16 (classInternet | (record.flush ? flushBit : 0));
        put32 (record.ttl);
        const auto lengthPlace = bytes.size();
        put16 (0);
        putData (record);
        const auto length = bytes.size() - lengthPlace - 2;
        bytes[lengthPlace] = static_cast<uint8_t> (length >> 8);
        bytes[lengthPlace + 1] = static_cast<uint8_t> (length);
    }

    std::vector<uint8_t> bytes;

private:
    const bool isShortening;
    std::map<Name, size_t> places; // positions at which endings of names were written
};

// After an attempt to read beyond the end, all further reads fail.
class Reader
{
public:
    Reader (const uint8_t* firstByte, size_t byteCount) :
        bytes (firstByte),
        count (byteCount),
        end (byteCount)
    {
    }

    uint8_t get8() { return canRead (1) ? bytes[place++] : uint8_t (0); }

    uint16_t get16()
    {
        const auto high = get8();
        return static_cast<uint16_t> (high << 8 | get8());
    }

    uint32_t get32()
    {
        const auto high = get16();
        return static_cast<uint32_t> (high) << 16 | get16();
    }

    std::string getText (size_t length)
    {
        if (! canRead (length))
            return {};
        const std::string text (reinterpret_cast<const char*> (bytes + place), length);
        place += length;
        return text;
    }

    Name getName()
    {
        Name name;
        size_t total = 1;
        // Start of the current part of the name; a pointer must lead to before it, so that there are no
        // loops.
        size_t segment = place;
        size_t behind = 0; // where reading continues after the first pointer
        const auto limit = end;
        while (isSound)
        {
            const size_t length = get8();
            if (length == 0)
                break;
            if (length >= 0xC0)
            {
                const auto target = (length & 0x3F) << 8 | get8();
                if (behind == 0)
                    behind = place;
                if (target < headerSize || target >= segment)
                    isSound = false;
                place = segment = target;
                end = count;
                continue;
            }
            total += length + 1;
            if (length > longestLabel || total > longestName)
                isSound = false;
            else
                name.push_back (toPrintable (getText (length)));
        }
        if (behind != 0)
            place = behind;
        end = limit;
        return joinInstance (std::move (name));
    }

    Question getQuestion()
    {
        Question question;
        question.name = getName();
        question.type = get16();
        const auto kind = get16() & ~flushBit; // the bit asks for a direct answer, but ours may go to all
        if (kind != classInternet && kind != classAny)
            question.type = 0;
        return question;
    }

    // Returns none for a record of a type that this program doesn't use.
    std::optional<Record> getRecord()
    {
        Record record;
        record.name = getName();
        record.type = get16();
        const auto kind = get16();
        record.flush = (kind & flushBit) != 0;
        record.ttl = get32();
        const size_t length = get16();
        if (! canRead (length))
            return std::nullopt;

        const auto behind = place + length;
        end = behind;
        const auto isKnown = (kind & ~flushBit) == classInternet && getData (record);
        if (isKnown && place != behind)
            isSound = false;
        place = behind;
        end = count;
        return isKnown && isSound ? std::optional (std::move (record)) : std::nullopt;
    }

    bool isSound = true;

private:
    bool canRead (size_t length)
    {
        if (! isSound || end - place < length)
            isSound = false;
        return isSound;
    }

    bool getData (Record& record)
    {
        switch (record.type)
        {
            case typeA:
            case typeAaaa:
            {
                const auto address = getText (record.type == typeA ? 4 : 16);
                std::copy (address.begin(), address.end(), record.address.begin());
                return true;
            }
            case typePtr:
                record.target = getName();
                return true;
            case typeSrv:
                record.priority = get16();
                record.weight = get16();
                record.port = get16();
                record.target = getName();
                return true;
            case typeTxt:
                while (isSound && place < end)
                    if (const auto text = getText (get8()); ! text.empty())
                        record.strings.push_back (toPrintable (text));
                return true;
            default:
                return false;
        }
    }

    const uint8_t* const bytes;
    const size_t count;
    size_t end; // of the packet, or of the data of the record that is being read
    size_t place = 0;
};

} // namespace

bool isSame (const Name& one, const Name& other)
{
    return std::equal (one.begin(), one.end(), other.begin(), other.end(), isSameLabel);
}

std::string toKey (const Name& name)
{
    std::string key;
    for (const auto& label : name)
        key += label + '\0';
    std::transform (key.begin(), key.end(), key.begin(), toLower);
    return key;
}

bool isBelow (const Name& name, const Name& end)
{
    return name.size() > end.size() && std::equal (end.rbegin(), end.rend(), name.rbegin(), isSameLabel);
}

std::string toText (const Name& name)
{
    std::string text;
    for (const auto& label : name)
        text += (text.empty() ? "" : ".") + label;
    return text;
}

std::string shortened (const std::string& text, size_t longest)
{
    if (text.size() <= longest)
        return text;
    while (longest > 0 && (text[longest] & 0xC0) == 0x80) // within a character
        --longest;
    return text.substr (0, longest);
}

Name fromText (const std::string& text)
{
    Name name;
    for (size_t start = 0; start <= text.size();)
    {
        const auto dot = std::min (text.find ('.', start), text.size());
        name.push_back (text.substr (start, dot - start));
        start = dot + 1;
    }
    if (name.back().empty())
        name.pop_back();

    return joinInstance (std::move (name));
}

std::vector<uint8_t> write (const Packet& packet)
{
    Writer writer (true);
    writer.put16 (packet.id);
    writer.put16 ((packet.isResponse ? responseFlags : 0) | (packet.isTruncated ? truncatedFlag : 0));
    writer.put16 (packet.questions.size());
    writer.put16 (packet.answers.size());
    writer.put16 (packet.authorities.size());
    writer.put16 (packet.additionals.size());
    for (const auto& question : packet.questions)
    {
        writer.putName (question.name);
        writer.put16 (question.type);
        writer.put16 (classInternet);
    }
    for (const auto* records : { &packet.answers, &packet.authorities, &packet.additionals })
        for (const auto& record : *records)
            writer.putRecord (record);
    return std::move (writer.bytes);
}

std::optional<Packet> read (const uint8_t* bytes, size_t count)
{
    Reader reader (bytes, count);
    Packet packet;
    packet.id = reader.get16();
    const auto flags = reader.get16();
    packet.isResponse = (flags & 0x8000) != 0;
    packet.isTruncated = (flags & truncatedFlag) != 0;
    if ((flags & 0x780F) != 0) // another operation than a question, or an error
        return std::nullopt;

    const auto questionCount = reader.get16();
    const size_t recordCounts[] = { reader.get16(), reader.get16(), reader.get16() };
    for (size_t i = 0; i < questionCount && reader.isSound; ++i)
        packet.questions.push_back (reader.getQuestion());

    std::vector<Record>* const sections[] = { &packet.answers, &packet.authorities, &packet.additionals };
    for (size_t section = 0; section < 3; ++section)
        for (size_t i = 0; i < recordCounts[section] && reader.isSound; ++i)
            if (auto record = reader.getRecord())
                sections[section]->push_back (std::move (*record));

    return reader.isSound ? std::optional (std::move (packet)) : std::nullopt;
}

std::vector<uint8_t> dataOf (const Record& record)
{
    Writer writer (false);
    writer.putData (record);
    return std::move (writer.bytes);
}

} // namespace platform::dns
