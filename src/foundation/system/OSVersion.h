#pragma once

#include "foundation/BString.h"

namespace Tarv
{

// The version that this program reports where a protocol or a comparison expects Windows numbers. Users see
// getOSVersionString instead.
struct OSVersion
{
    int32_t major = 5;
    int32_t minor = 1;
    int32_t build = 0;
    int32_t platformId = -1;
};

// Always returns true. Not used yet.
bool getOSVersion (OSVersion& version);

// Returns the name of the running system.
BString getOSVersionString();

} // namespace Tarv
