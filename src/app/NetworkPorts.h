#pragma once

#include "foundation/BString.h"

// Gives remote devices and the ports of peers virtual ports, which other programs can use. Call this before
// the master starts.
void setUpNetworkPorts();

// Returns the name of such a virtual port: `name` with the prefix and suffix that the user chose.
Tarv::BString decoratePortName (const Tarv::BString& name);
