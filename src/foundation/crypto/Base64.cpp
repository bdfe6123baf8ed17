#include "foundation/crypto/Base64.h"

#include "foundation/CompareText.h"

#include <string>
#include <string_view>

namespace Tarv
{

namespace
{

constexpr std::string_view alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

std::string_view withoutBlanksAround (std::string_view text)
{
    while (! text.empty() && isBlank (text.front()))
        text.remove_prefix (1);
    while (! text.empty() && isBlank (text.back()))
        text.remove_suffix (1);
    return text;
}

std::string_view withoutPemLines (std::string_view text)
{
    if (! text.starts_with ("-----BEGIN"))
        return text;

    const auto firstEnd = text.find ('\n');
    text.remove_prefix (firstEnd == text.npos ? text.size() : firstEnd + 1);
    if (text.ends_with ('-'))
    {
        const auto lastStart = text.rfind ('\n');
        text = text.substr (0, lastStart == text.npos ? 0 : lastStart);
    }
    return withoutBlanksAround (text);
}

} // namespace

BString encodeBase64 (const uint8_t* data, int length)
{
    if (data == nullptr || length <= 0)
        return {};

    std::string text;
    text.reserve ((static_cast<size_t> (length) + 2) / 3 * 4);
    for (int i = 0; i < length; i += 3)
    {
        const int present = length - i < 3 ? length - i : 3;
        uint32_t group = 0;
        for (int k = 0; k < 3; ++k)
            group = group << 8 | (k < present ? data[i + k] : 0u);
        for (int k = 0; k < 4; ++k)
            text += k <= present ? alphabet[group >> (18 - 6 * k) & 63] : '=';
    }
    return BString (text.c_str());
}

int decodeBase64 (const BString& encoded, uint8_t* out, int capacity)
{
    if (out == nullptr)
        return -1;

    auto text = withoutPemLines (withoutBlanksAround (encoded.c_str()));
    int64_t padding = 0;
    for (; text.ends_with ('='); text.remove_suffix (1))
        ++padding;
    padding = padding > 2 ? 2 : padding;

    const auto length = static_cast<int64_t> (text.size()) + padding;
    if ((length + 1) * 3 / 4 - padding > capacity)
        return -1;

    uint32_t group = 0;
    int64_t characters = 0;
    int written = 0;
    for (const char c : text)
    {
        if (isBlank (c))
            continue;
        const auto value = alphabet.find (c);
        if (value == alphabet.npos)
            return -1;
        group = group << 6 | static_cast<uint32_t> (value);
        if (++characters % 4 == 0)
            for (int shift = 16; shift >= 0; shift -= 8)
                out[written++] = static_cast<uint8_t> (group >> shift);
    }

    if ((characters + padding) % 4 != 0)
        return -1;
    if (padding > 0)
    {
        group <<= 6 * padding;
        for (int k = 0; k < 3 - padding; ++k)
            out[written++] = static_cast<uint8_t> (group >> (16 - 8 * k));
    }
    return written;
}

} // namespace Tarv
