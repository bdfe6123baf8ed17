#pragma once

#include "foundation/BList.h"
#include "foundation/BString.h"

namespace Tarv
{

class BInputStream;

// A list of texts: lines, names or arguments. Callers use the elements in `list` directly.
class BStringList
{
public:
    BList<BString> list;
    BString separator = "\n"; // for `join`; not copied with the list

    BStringList() = default;
    BStringList (const BStringList& other); // doesn't copy the separator
    BStringList (BStringList&& other) noexcept;
    virtual ~BStringList() = default;
    BStringList& operator= (const BStringList& other); // keeps its own separator
    BStringList& operator= (BStringList&& other) noexcept;

    bool contains (const BString& text) const; // ignoring case

    // For sorting: -1, 0 or 1.
    static int compareIgnoreCase (const BString& a, const BString& b);
    static int compare (const BString& a, const BString& b);

    int removeEmpty();    // returns how many were removed. Not used yet.
    BString join() const; // every element followed by the separator, the last one too

    // These replace the contents. `split` takes the lines of a text, which end with LF, CR or CR LF.
    // readLines takes all lines of a stream, and returns false on a read error. splitCommandLine takes the
    // arguments of a command line, in which double quotes keep blanks together.
    void split (const BString& text);
    bool readLines (BInputStream& stream); // Not used yet.
    void splitCommandLine (const BString& text);

    // Adds the lines of one chunk of a text, which may be cut anywhere. Pass the same `state` for all chunks
    // of a text. It must be 0 for the first one. A negative `length` means up to the NUL.
    void addLines (const char* data, int length, char* state);
};

} // namespace Tarv
