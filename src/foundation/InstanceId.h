#pragma once

#include "foundation/BString.h"

namespace Tr
{

// The id by which other computers recognise this installation. It is created once and stored in the settings.
Tarv::BString getProductInstanceId();

// Whether an id was created by this program. Its last four characters are a checksum.
bool isValidInstanceId (const Tarv::BString& id);

} // namespace Tr
