#pragma once

#include "foundation/BString.h"

namespace Tarv
{

// The version that this program reports where a protocol or a comparison wants Windows numbers. What
// people read is getOSVersionString.
struct OSVersion
{
    int32_t major = 5;
    int32_t minor = 1;
    int32_t build = 0;
    int32_t platformId = -1;
};

// Always true. Nothing calls this yet.
bool getOSVersion (OSVersion& version);

// Names the running system.
BString getOSVersionString();

} // namespace Tarv
