#pragma once

#include "foundation/BString.h"
#include "foundation/BVar.h"

namespace Tarv
{

struct JSONError
{
    int code = 0; // 1: syntax error, 2: file unreadable
    BString message;
};

// The readers take a tolerant JSON: trailing commas and texts in single quotes pass. After an error the
// value holds what was read up to there.

// Reads one object or array and leaves the cursor behind it. An empty text gives unset without an error.
JSONError parseJSON (const char** cursor, BVar* value);
JSONError parseJSON (const BString& text, BVar* value);

// Reads a value of any kind, which must be all that the text holds.
JSONError parseJSONText (const BString& text, BVar* value);

// Reads one object or array from a file.
JSONError readJSONFile (const BString& path, BVar* value);

} // namespace Tarv
