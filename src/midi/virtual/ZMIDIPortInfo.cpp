#include "midi/virtual/ZMIDIPortInfo.h"

#include "foundation/Utf8.h"

#include <cstring>

namespace Tr
{

using Tarv::BString;

BString cutPortName (const BString& name)
{
    return Tarv::cutUtf8 (name, sizeof (ZMIDI_PORT::inName) - 1);
}

BString withoutPrefix (const BString& name, const char* prefix)
{
    return name.startsWith (prefix) ? name.substring (static_cast<int> (std::strlen (prefix))) : name;
}

BString busErrorText (int code)
{
    const auto* text = ZMIDI_GetErrorString (code);
    return text == nullptr ? "" : text;
}

} // namespace Tr
