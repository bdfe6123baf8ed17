#include "foundation/BString.h"

#include "foundation/Utf8.h"
#include "platform/lock.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <ostream>

namespace Tarv
{

static constinit Mutex conversionLock;

struct BString::Conversions
{
    // The text in UTF-16 or UTF-32. If the text changes, the array stays until the next conversion, because
    // the new text may be made from it.
    template <typename Unit>
    struct Form
    {
        std::atomic<const Unit*> current{ nullptr }; // null while the array is missing or outdated
        std::unique_ptr<Unit[]> array GUARDED_BY (conversionLock);
    };

    Form<char16_t> wide;
    Form<uint32_t> utf32;
};

namespace
{

constexpr int maxCapacity = INT_MAX - 64;

int boundedLength (const char* text, int maxLength)
{
    if (text == nullptr || maxLength <= 0)
        return 0;
    return static_cast<int> (strnlen (text, static_cast<size_t> (std::min (maxLength, maxCapacity))));
}

// Takes every surrogate for the first one of a pair. Leaves out a surrogate at the end of the text.
template <typename Sink>
void eachCodePoint (const char16_t* units, int count, Sink&& sink)
{
    if (units == nullptr)
        return;
    for (int i = 0; i < count && units[i] != 0; ++i)
    {
        uint32_t codePoint = units[i];
        if (codePoint >= 0xD800 && codePoint <= 0xDFFF)
        {
            if (i + 1 >= count || units[i + 1] == 0)
                return;
            codePoint = (codePoint - 0xD800) * 0x400 + units[++i] + (0x10000 - 0xDC00);
        }
        sink (codePoint);
    }
}

template <typename Sink>
void eachCodePoint (const uint32_t* values, int count, Sink&& sink)
{
    if (values == nullptr)
        return;
    for (int i = 0; i < count && values[i] != 0; ++i)
        sink (values[i]);
}

template <typename Sink>
void eachCodePoint (const char* text, int size, Sink&& sink)
{
    const auto* p = reinterpret_cast<const uint8_t*> (text);
    uint32_t codePoint = 0;
    while (const int used = utf8Decode (p, size, &codePoint))
    {
        sink (codePoint);
        p += used;
        size -= used;
    }
}

unsigned put (uint32_t codePoint, char16_t* out)
{
    if (codePoint < 0x10000)
    {
        if (out != nullptr)
            *out = static_cast<char16_t> (codePoint);
        return 1;
    }
    if (out != nullptr)
    {
        out[0] = static_cast<char16_t> (0xD800 + ((codePoint - 0x10000) >> 10));
        out[1] = static_cast<char16_t> (0xDC00 + (codePoint & 0x3FF));
    }
    return 2;
}

unsigned put (uint32_t codePoint, uint32_t* out)
{
    if (out != nullptr)
        *out = codePoint;
    return 1;
}

// Counts the bytes first, so that memory is allocated only once.
template <typename Unit>
std::string encode (const Unit* units, int count)
{
    char bytes[4];
    size_t size = 0;
    eachCodePoint (units, count,
                   [&] (uint32_t codePoint) { size += static_cast<size_t> (utf8Encode (codePoint, bytes)); });
    std::string text;
    text.reserve (size);
    eachCodePoint (units, count,
                   [&] (uint32_t codePoint)
                   { text.append (bytes, static_cast<size_t> (utf8Encode (codePoint, bytes))); });
    return text;
}

} // namespace

constinit const char BString::noText[] = "";

// Returns null if there is nothing to hold. Also returns null if there is no memory: the text is then empty.
BString::Buffer* BString::allocate (const char* text, int length, int capacity)
{
    capacity = std::clamp (capacity, length, maxCapacity);
    if (capacity == 0)
        return nullptr;
    void* block = std::malloc (sizeof (Buffer) + static_cast<size_t> (capacity) + 1);
    if (block == nullptr)
        return nullptr;
    auto* made = new (block) Buffer{ 1, capacity, length, nullptr };
    if (length > 0)
        std::memcpy (made->text(), text, static_cast<size_t> (length));
    made->text()[length] = 0;
    return made;
}

void BString::destroy (Buffer* buffer) noexcept
{
    delete buffer->conversions.load (std::memory_order_relaxed);
    buffer->~Buffer();
    std::free (buffer);
}

bool BString::ownsAlone() const noexcept
{
    return buffer != nullptr && buffer->users.load (std::memory_order_acquire) == 1;
}

// Call this last, because the copied text may be in the old buffer.
void BString::adopt (Buffer* replacement) noexcept
{
    release (std::exchange (buffer, replacement));
}

BString::BString (const char* text, int maxLength, int minCapacity) :
    buffer (allocate (text, boundedLength (text, maxLength), minCapacity))
{
}

BString::BString (const BString& other, int maxLength, int minCapacity)
{
    if (maxLength == INT_MAX && minCapacity < 0)
        *this = other;
    else
        buffer = allocate (other.c_str(), std::clamp (maxLength, 0, other.length()), minCapacity);
}

BString::BString (const std::string& text) : BString (std::string_view (text)) {}

BString::BString (std::string_view text) :
    BString (text.data(), static_cast<int> (std::min (text.size(), static_cast<size_t> (maxCapacity))))
{
}

BString::BString (const char16_t* utf16, int maxUnits) : BString (encode (utf16, maxUnits)) {}

BString::BString (const uint32_t* utf32, int count) : BString (encode (utf32, count)) {}

BString& BString::operator= (const BString& other) noexcept
{
    other.retain();
    adopt (other.buffer);
    return *this;
}

BString& BString::operator= (BString&& other) noexcept
{
    if (this != &other)
        adopt (std::exchange (other.buffer, nullptr));
    return *this;
}

void BString::clear()
{
    if (ownsAlone())
        setLength (0);
    else
        adopt (nullptr);
}

BString BString::substring (int start, int count) const
{
    if (start == 0 && (count < 0 || count >= length()))
        return *this;
    if (start < 0 || start >= length())
        return {};
    return { c_str() + start, count < 0 ? INT_MAX : count };
}

// Texts on several threads may share this buffer. The first thread converts it for all.
template <typename Unit, typename Form>
const Unit* BString::converted (Form Conversions::*form) const
{
    if (auto* made = buffer->conversions.load (std::memory_order_acquire))
        if (const Unit* done = (made->*form).current.load (std::memory_order_acquire))
            return done;

    const Lock hold (conversionLock);
    auto* made = buffer->conversions.load (std::memory_order_relaxed);
    if (made == nullptr)
    {
        made = new Conversions;
        buffer->conversions.store (made, std::memory_order_release);
    }
    auto& result = made->*form;
    if (const Unit* done = result.current.load (std::memory_order_relaxed))
        return done;

    size_t size = 0;
    eachCodePoint (buffer->text(), buffer->length + 1,
                   [&] (uint32_t codePoint) { size += put (codePoint, static_cast<Unit*> (nullptr)); });
    auto array = std::make_unique<Unit[]> (size + 1);
    Unit* out = array.get();
    eachCodePoint (buffer->text(), buffer->length + 1,
                   [&] (uint32_t codePoint) { out += put (codePoint, out); });
    result.array = std::move (array);
    result.current.store (result.array.get(), std::memory_order_release);
    return result.array.get();
}

const char16_t* BString::toWide() const
{
    return isEmpty() ? u"" : converted<char16_t> (&Conversions::wide);
}

const uint32_t* BString::toUtf32() const
{
    static constexpr uint32_t empty = 0;
    return isEmpty() ? &empty : converted<uint32_t> (&Conversions::utf32);
}

// Call this after a change in place. Such a change is allowed only while no other text shares the buffer.
void BString::setLength (int length) noexcept
{
    buffer->length = length;
    buffer->text()[length] = 0;
    if (auto* made = buffer->conversions.load (std::memory_order_relaxed))
    {
        made->wide.current.store (nullptr, std::memory_order_relaxed);
        made->utf32.current.store (nullptr, std::memory_order_relaxed);
    }
}

void BString::append (const BString& other)
{
    if (isEmpty() && ! ownsAlone())
        *this = other;
    else
        appendBytes (other.c_str(), other.length());
}

void BString::appendChars (const char* text, int maxLength)
{
    appendBytes (text, boundedLength (text, maxLength));
}

void BString::appendChar (char c)
{
    appendBytes (&c, c != 0 ? 1 : 0);
}

BString& BString::operator+= (const BString& other)
{
    append (other);
    return *this;
}

BString& BString::operator+= (const char* text)
{
    appendChars (text);
    return *this;
}

BString& BString::operator+= (char c)
{
    appendChar (c);
    return *this;
}

void BString::appendBytes (const char* text, int added)
{
    const int old = length();
    added = std::min (added, maxCapacity - old);
    if (added <= 0)
        return;

    const int total = old + added;
    if (ownsAlone() && buffer->capacity >= total)
    {
        std::memmove (buffer->text() + old, text, static_cast<size_t> (added));
        setLength (total);
        return;
    }

    // Grow by half, so that a loop of appends copies each byte only a few times.
    const int roomy = static_cast<int> (std::min<int64_t> (int64_t{ old } + old / 2, maxCapacity));
    auto* grown = allocate (c_str(), old, std::max (total, roomy));
    if (grown != nullptr)
    {
        std::memcpy (grown->text() + old, text, static_cast<size_t> (added));
        grown->text()[total] = 0;
        grown->length = total;
    }
    adopt (grown);
}

void BString::ensureCapacity (int bytes)
{
    if (! ownsAlone() || buffer->capacity < bytes)
        adopt (allocate (c_str(), length(), std::max (bytes, buffer != nullptr ? buffer->capacity : 0)));
}

namespace
{

BString joined (const char* a, int lengthA, const char* b, int lengthB)
{
    BString result (a, lengthA,
                    static_cast<int> (std::min<int64_t> (int64_t{ lengthA } + lengthB, maxCapacity)));
    result.appendChars (b, lengthB);
    return result;
}

} // namespace

std::ostream& operator<< (std::ostream& stream, const BString& text)
{
    return stream << text.view();
}

BString operator+ (const BString& a, const BString& b)
{
    return joined (a.c_str(), a.length(), b.c_str(), b.length());
}

BString operator+ (const BString& a, const char* b)
{
    return joined (a.c_str(), a.length(), b, boundedLength (b, INT_MAX));
}

BString operator+ (const char* a, const BString& b)
{
    return joined (a, boundedLength (a, INT_MAX), b.c_str(), b.length());
}

BString operator+ (const BString& a, char b)
{
    return joined (a.c_str(), a.length(), &b, b != 0 ? 1 : 0);
}

} // namespace Tarv
