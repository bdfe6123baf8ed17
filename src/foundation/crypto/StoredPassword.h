#pragma once

#include "foundation/BString.h"

namespace Tarv
{

// Convert passwords of the network protocols to the form that the settings store, and back. The cipher uses
// the settings "PasswordKey" and "PasswordIV" in the section "MIDI.network", which have defaults. Passwords
// that were stored with other values can't be read. An empty password is stored as an empty text.
BString encryptStoredPassword (const BString& password);
BString decryptStoredPassword (const BString& stored);

} // namespace Tarv
