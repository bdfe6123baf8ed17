#pragma once

#include "foundation/BString.h"

// Remote devices and the ports of peers get virtual ports, which other programs play to. Before the start of
// the master.
void setUpNetworkPorts();

// The name of such a port, with the prefix and suffix that the user chose.
Tarv::BString decoratePortName (const Tarv::BString& name);
