#pragma once

#include "foundation/BString.h"
#include "platform/lock.h"

#include <functional>

namespace Tarv
{

// For whoever takes something away that others may be inside of: returns when the condition holds, however
// long that takes. What is waited for for more than half a second stands in the log, by its name, like
// "timer 'Save settings'".
//
// The lock guards the condition, and is free while the condition doesn't hold. Hold no other lock that is
// needed to get there. A thread never waits for a call that it is in itself.
void waitForEnd (Condition& changed, Lock& hold, const BString& name,
                 const std::function<bool()>& hasEnded) UNCHECKED;

// The same for a condition whose change nobody announces: it is asked again and again, without a lock.
void waitForEnd (const BString& name, const std::function<bool()>& hasEnded);

// All that is waited for now, as the log has it; empty when nothing takes long. For the end of the program,
// which doesn't wait for ever.
BString getAwaited();

} // namespace Tarv
