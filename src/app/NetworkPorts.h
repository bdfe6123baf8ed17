#pragma once

#include "foundation/BString.h"

// Sets up virtual ports for remote devices and for the ports that peers offer, so that other programs can use
// them. Also sets up what this computer offers to peers: its ports and its endpoints. Call this before the
// master starts.
void setUpNetworkPorts();

// Returns the name of such a virtual port: `name` with the prefix and suffix that the user chose.
Tarv::BString decoratePortName (const Tarv::BString& name);
