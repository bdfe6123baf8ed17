#pragma once

#include "foundation/BString.h"

#include <cstdint>

namespace Tarv
{

// Standard base64 with "=" padding, without line breaks.
BString encodeBase64 (const uint8_t* data, int length);

// Reads base64, with or without line breaks and PEM lines around it. Returns the number of bytes
// written, or -1 when the text is no base64 or needs more room.
int decodeBase64 (const BString& text, uint8_t* out, int capacity);

} // namespace Tarv
