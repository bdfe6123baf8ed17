#include "foundation/crypto/BHashBase.h"

#include <string>

namespace Tarv
{

bool BHashBase::update (const uint8_t* data, int length)
{
    if (state != State::open && begin())
        state = State::open;
    return state == State::open && process (data, length);
}

bool BHashBase::takeDigest (uint8_t* out, int* length)
{
    if (state == State::open)
    {
        finish();
        state = State::finished;
    }
    if (state != State::finished)
    {
        *length = 0;
        return false;
    }
    return getDigest (out, length);
}

BString BHashBase::getHexDigest (bool upperCase, const char* separator)
{
    uint8_t digest[128];
    int length = sizeof digest;
    if (! takeDigest (digest, &length))
        return {};

    const char* const digits = upperCase ? "0123456789ABCDEF" : "0123456789abcdef";
    std::string text;
    for (int i = 0; i < length; ++i)
    {
        if (i > 0 && i % 4 == 0 && separator != nullptr)
            text += separator;
        text += digits[digest[i] >> 4];
        text += digits[digest[i] & 15];
    }
    return BString (text.c_str());
}

} // namespace Tarv
