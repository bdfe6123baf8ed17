#pragma once

#include "foundation/BString.h"
#include "qtmnp/wire/NetMidiIdentity.h"

#include <vector>

namespace Tr
{

// The peer that a user means: see matchName. Null when there is none.
const NetMidiIdentity* findIdentityByName (const std::vector<NetMidiIdentity>&, const Tarv::BString& wanted);

} // namespace Tr
