#pragma once

#include "foundation/BString.h"

#include <cstdint>
#include <optional>

namespace Tr
{

// What the next notice says. Desktops of before version 6.3 show one notice at a time: there those of the
// last 10 seconds stand in it as lines, and a line can be replaced or taken back by its key, a part of it.
class NoticeText
{
public:
    NoticeText (int majorVersion, int minorVersion);

    // An empty text with a key takes lines back. Nothing when nothing is to be shown anew; the empty text
    // ends the notice that is on screen.
    std::optional<Tarv::BString> add (const Tarv::BString& text, const Tarv::BString& key,
                                      int64_t milliseconds);

    // Was it shown? If not, its lines stay for the next one.
    void setDelivered (bool delivered) { isPending = ! delivered; }

private:
    void removeLines (const Tarv::BString& key);

    const bool standsAlone;
    bool isPending = false;
    int64_t expiry = 0;
    Tarv::BString lines;
};

// At most so many UTF-16 units, whole characters.
Tarv::BString cutToUnits (const Tarv::BString& text, int units);

} // namespace Tr
