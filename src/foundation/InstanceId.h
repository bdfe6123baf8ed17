#pragma once

#include "foundation/BString.h"

namespace Tr
{

// By this id other computers recognise this installation. Made once and kept in the settings.
Tarv::BString getProductInstanceId();

// Whether an id was made by this program: its last four characters are a check value.
bool isValidInstanceId (const Tarv::BString& id);

} // namespace Tr
