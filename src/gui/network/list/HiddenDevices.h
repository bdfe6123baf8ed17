#pragma once

#include "foundation/BString.h"
#include "foundation/BStringList.h"

// The devices that the user has hidden. The settings identify them by protocol and name.
namespace HiddenDevices
{

Tarv::BString makeKey (const Tarv::BString& protocolId, const Tarv::BString& name);

bool contains (const Tarv::BString& key);
Tarv::BStringList getKeys();
void set (const Tarv::BString& key, bool isHidden);

} // namespace HiddenDevices
