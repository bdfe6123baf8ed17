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

// The readers are tolerant: they accept trailing commas and texts in single quotes. After an error, the value
// holds what was read before it.

// Reads one object or array and moves the cursor behind it. An empty text gives an unset value and no error.
JSONError parseJSON (const char** cursor, BVar* value);
JSONError parseJSON (const BString& text, BVar* value);

// Reads a value of any type. The text must hold nothing else.
JSONError parseJSONText (const BString& text, BVar* value);

// Reads one object or array from a file.
JSONError readJSONFile (const BString& path, BVar* value);

} // namespace Tarv
