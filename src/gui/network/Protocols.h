#pragma once

#include "foundation/BString.h"

// What users know a network protocol as; empty for an unknown id. See NetMIDIFactoryBase::protocolId.
Tarv::BString protocolDisplayName (const Tarv::BString& id);
