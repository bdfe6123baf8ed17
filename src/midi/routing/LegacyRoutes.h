#pragma once

#include "foundation/BString.h"

namespace Tr
{

// Old settings keep their routes in the section "MIDI.routes". Moves these routes to the route set `setName`,
// which is stored in `section`. If there were any, the router is empty afterwards.
void importLegacyRoutes (const Tarv::BString& section, const Tarv::BString& setName);

} // namespace Tr
