#pragma once

#include "foundation/BString.h"

#include <cstdint>

namespace Tarv
{

// Standard base64 with "=" padding, without line breaks.
BString encodeBase64 (const uint8_t* data, int length);

// Reads base64, with or without line breaks and PEM lines around it. Returns the number of bytes written.
// Returns -1 if the text isn't base64 or `capacity` is too small. For that check, line breaks count like
// other characters.
int decodeBase64 (const BString& text, uint8_t* out, int capacity);

} // namespace Tarv
