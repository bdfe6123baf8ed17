#pragma once

#include "foundation/BString.h"

namespace Tarv
{

// Parts of a path. Pass another `separator` than "/" only for paths of another system.

// The text before the last separator. A separator at the end is ignored: "/a" for "/a/b/", "/" for "/x", ""
// for "x".
BString parentDirectory (const BString& path, char separator = '/');

// From the last dot of the file name on: ".txt", or empty.
BString fileExtension (const BString& path, char separator = '/');

// The file name without folder and extension.
BString fileBaseName (const BString& path, char separator = '/');

// The path with the separator at its end.
BString withTrailingBackslash (const BString& path, char separator = '/');

} // namespace Tarv
