#pragma once

#include "foundation/BString.h"

// Returns the advice for a user who protects network connections with this password. An empty password means
// that they aren't protected, and the advice says so. `hadProtection` is whether they were protected before.
// Returns an empty text if there is nothing to say.
Tarv::BString getPasswordAdvice (const Tarv::BString& password, bool hadProtection);
