#pragma once

#include "foundation/BString.h"
#include "qtmnp/wire/NetMidiIdentity.h"

#include <vector>

namespace Tr
{

// The index of the name that a user means: the very name, else the same ignoring case, else the only one
// that begins with the text, else the only one that contains it. -1 when there is none, or no only one.
int matchName (const std::vector<Tarv::BString>& names, const Tarv::BString& wanted);

// The same among peers. Null when there is none.
const NetMidiIdentity* findIdentityByName (const std::vector<NetMidiIdentity>&, const Tarv::BString& wanted);

} // namespace Tr
