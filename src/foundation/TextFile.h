#pragma once

#include "foundation/BString.h"

namespace Tarv
{

// Reads a whole text file into text. A byte-order mark tells UTF-8, UTF-16 and UTF-32 of either byte
// order; without one the bytes are taken as they are. False when the file cannot be read in full.
bool readTextFile (const BString& path, BString* text);

} // namespace Tarv
