#pragma once

#include "foundation/BString.h"

// What the user is told who protects network connections with this password; empty when there is nothing to
// say. Without a password there is no protection.
Tarv::BString getPasswordAdvice (const Tarv::BString& password, bool hadProtection);
