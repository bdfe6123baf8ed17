#pragma once

#include "foundation/BString.h"

namespace Tr
{

class MIDIAlias;

// The port that a user means by a word, as -list tells them: the very name, or a part that only one has. Else
// null, and an error that names those it can be.
MIDIAlias* findPortByWord (const Tarv::BString& word, int direction);

} // namespace Tr
