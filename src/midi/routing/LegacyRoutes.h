#pragma once

#include "foundation/BString.h"

namespace Tr
{

// Adds the routes of old settings, which have a section of their own, to a route set in the new form. If
// there were any, the router is empty afterwards.
void importLegacyRoutes (const Tarv::BString& section, const Tarv::BString& setName);

} // namespace Tr
