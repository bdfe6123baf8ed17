#pragma once

#include "foundation/BString.h"

namespace Tarv
{

// A text field inside a longer text: four hex digits with its length in bytes, then the field itself.

// Cuts the text at 0xFFFF bytes. Not used yet.
BString encodeLengthPrefixed (const BString& text);

// Returns the number of bytes that the field at `pos` occupies, with its length. Returns 0 if there is no
// complete field.
int decodeLengthPrefixed (const BString& text, int pos, BString* field);

} // namespace Tarv
