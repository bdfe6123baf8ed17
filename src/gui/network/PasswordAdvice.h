#pragma once

#include "foundation/BString.h"

// Returns what to tell the user who protects network connections with this password. It is empty if there is
// nothing to say. Without a password, there is no protection.
Tarv::BString getPasswordAdvice (const Tarv::BString& password, bool hadProtection);
