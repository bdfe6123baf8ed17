#pragma once

#include "foundation/BString.h"

// What the user has set in the section "MIDI.network". Thread-safe. At the end of the program, the settings
// may be deleted already. Then the defaults apply, and nothing is stored.
namespace Tr::NetworkSwitches
{

// Whether other computers find this one, and whether it looks for them. The setters return whether the value
// has changed.
bool isDiscoverable();
bool setDiscoverable (bool on);
bool isDiscoveryEnabled();
bool setDiscoveryEnabled (bool on);

// Whether a peer with the right password is accepted without asking the user. For all protocols that have
// passwords.
bool isPasswordEnough();
void setPasswordEnough (bool isEnough);

// Whether the virtual ports of some peers keep the suffix that they had in older versions.
bool isLegacySuffixKept();

// Devices that appear and disappear without a notification. Names are compared exactly.
bool isSilentNotification (const Tarv::BString& name);
void addSilentNotification (const Tarv::BString& name);
void removeSilentNotification (const Tarv::BString& name);

} // namespace Tr::NetworkSwitches
