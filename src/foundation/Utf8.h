#pragma once

#include "foundation/BString.h"

#include <cstdint>

namespace Tarv
{

// Writes a code point as 1 to 4 bytes and returns their number. Returns 0 for code point 0.
int utf8Encode (uint32_t codePoint, char* out);

// Reads one code point from at most `available` bytes and returns the number of bytes used. Returns 0 at the
// end of the text, or if the available bytes end within a character. Include the NUL of a text in `available`
// to read such an incomplete character too. Invalid input always gives a code point: a byte without the rest
// of its sequence gives its own value, which makes Latin-1 readable.
int utf8Decode (const uint8_t* p, int available, uint32_t* codePoint);

// For names from outside. Returns valid UTF-8 for any input. The input ends at a NUL byte or after `length`
// bytes. Characters that would break a line of the log or of a list become "?".
BString cleanUtf8 (const uint8_t* text, int length);
BString cleanUtf8 (const BString& text);

// Returns the text in UTF-8. Bytes that aren't UTF-8 are read as Latin-1, because older versions and some
// programs write it.
BString latin1ToUtf8 (const BString& text);

// Cuts the text to at most `maxBytes` bytes, but never within a character.
BString cutUtf8 (const BString& text, int maxBytes);

// Cuts the text to at most `units` UTF-16 units, but never within a character.
BString cutToUnits (const BString& text, int units);

} // namespace Tarv
