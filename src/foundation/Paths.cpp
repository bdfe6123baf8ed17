#include "foundation/Paths.h"

namespace Tarv
{

BString parentDirectory (const BString& path, char separator)
{
    const int length = path.length();
    const bool ended = length > 0 && path.c_str()[length - 1] == separator;
    const BString entry = ended ? path.substring (0, length - 1) : path;
    const int last = entry.lastIndexOfChar (separator);
    return last < 0 ? BString() : entry.substring (0, last == 0 ? 1 : last);
}

BString fileExtension (const BString& path, char separator)
{
    const int dot = path.lastIndexOfChar ('.');
    return dot > path.lastIndexOfChar (separator) ? path.substring (dot) : BString();
}

BString fileBaseName (const BString& path, char separator)
{
    const int start = path.lastIndexOfChar (separator) + 1;
    return path.substring (start, path.length() - start - fileExtension (path, separator).length());
}

BString withTrailingBackslash (const BString& path, char separator)
{
    const int length = path.length();
    return length > 0 && path.c_str()[length - 1] == separator ? path : path + separator;
}

} // namespace Tarv
