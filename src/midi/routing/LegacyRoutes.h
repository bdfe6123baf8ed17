#pragma once

#include "foundation/BString.h"

namespace Tr
{

// Settings of old versions have their routes in a section of their own: these join a set of today. The router
// is empty afterwards, if there were any.
void importLegacyRoutes (const Tarv::BString& section, const Tarv::BString& setName);

} // namespace Tr
