#pragma once

#include "foundation/BString.h"

namespace Tr
{

// Passwords of the network protocols as the settings keep them. The cipher's texts are the settings
// "PasswordKey" and "PasswordIV" in the section "MIDI.network"; what was stored under others can't be read.
// The empty text stands for itself.
Tarv::BString encryptStoredPassword (const Tarv::BString& password);
Tarv::BString decryptStoredPassword (const Tarv::BString& stored);

} // namespace Tr
