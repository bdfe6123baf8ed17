#pragma once

#include "foundation/BString.h"

namespace Tarv
{

// Passwords of the network protocols as the settings keep them. The cipher's texts are the settings
// "PasswordKey" and "PasswordIV" in the section "MIDI.network"; what was stored under others can't be read.
// The empty text stands for itself.
BString encryptStoredPassword (const BString& password);
BString decryptStoredPassword (const BString& stored);

} // namespace Tarv
