#pragma once

#include "foundation/BString.h"

namespace Tarv
{

// Reads a whole text file. A byte-order mark selects UTF-8, or UTF-16 or UTF-32 in either byte order. Without
// a mark, the bytes are taken unchanged. Returns false if the file can't be read completely.
bool readTextFile (const BString& path, BString* text);

} // namespace Tarv
