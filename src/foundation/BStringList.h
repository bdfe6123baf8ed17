#pragma once

#include "foundation/BList.h"
#include "foundation/BString.h"

namespace Tarv
{

class BInputStream;

// A list of texts: lines, names or arguments. The elements stand in list, which callers use directly.
class BStringList
{
public:
    BList<BString> list;
    BString separator = "\n"; // used by join; belongs to the object, not to its contents

    BStringList() = default;
    BStringList (const BStringList& other); // with a new separator
    BStringList (BStringList&& other) noexcept;
    virtual ~BStringList() = default;
    BStringList& operator= (const BStringList& other); // keeps the own separator
    BStringList& operator= (BStringList&& other) noexcept;

    bool contains (const BString& text) const; // ignoring case

    // For sorting: -1, 0 or 1.
    static int compareIgnoreCase (const BString& a, const BString& b);
    static int compare (const BString& a, const BString& b);

    int removeEmpty();    // returns how many were removed. Nothing calls this yet.
    BString join() const; // every element followed by the separator, the last one too

    // Replace the contents: by the lines of a text (LF, CR or CR LF end them), by all lines of a stream
    // (false on a read error), by the arguments of a command line (double quotes hold blanks together).
    void split (const BString& text);
    bool readLines (BInputStream& stream); // Nothing calls this yet.
    void splitCommandLine (const BString& text);

    // Adds the lines of one chunk of a text. The caller keeps state, 0 at first, from chunk to chunk, so
    // that it does not matter where the text was cut. A negative length means up to the NUL.
    void addLines (const char* data, int length, char* state);
};

} // namespace Tarv
