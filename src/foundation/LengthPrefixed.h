#pragma once

#include "foundation/BString.h"

namespace Tarv
{

// A text field inside a longer text: four hex digits give its length in bytes, then the field follows.

// Cut at 0xFFFF bytes. Nothing calls this yet.
BString encodeLengthPrefixed (const BString& text);

// Returns the bytes that the field at pos occupies, or 0 when no whole field stands there.
int decodeLengthPrefixed (const BString& text, int pos, BString* field);

} // namespace Tarv
