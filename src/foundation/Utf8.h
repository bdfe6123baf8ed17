#pragma once

#include "foundation/BString.h"

#include <cstdint>

namespace Tarv
{

// Writes the 1 to 4 bytes of a code point and returns their number; 0 for code point 0.
int utf8Encode (uint32_t codePoint, char* out);

// Reads one code point from at most available bytes and returns the number of bytes used. 0 means stop:
// the text ends, or the bytes available end within the sequence; with the NUL of a whole text they don't.
// Invalid input always gives some code point: a byte without the others of its sequence gives its own value,
// which makes Latin-1 readable.
int utf8Decode (const uint8_t* p, int available, uint32_t* codePoint);

// For names from outside: valid UTF-8, whatever came, up to a NUL byte or the end. What would break a line of
// the log or a list is shown as "?".
BString cleanUtf8 (const uint8_t* text, int length);
BString cleanUtf8 (const BString& text);

// The text in UTF-8: bytes that are none are read as Latin-1, in which older versions and some programs
// write.
BString latin1ToUtf8 (const BString& text);

// The text cut to at most maxBytes bytes, never within a character.
BString cutUtf8 (const BString& text, int maxBytes);

// The same for at most so many UTF-16 units.
BString cutToUnits (const BString& text, int units);

} // namespace Tarv
