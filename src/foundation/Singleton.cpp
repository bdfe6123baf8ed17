#include "foundation/Singleton.h"

namespace Tarv
{

std::recursive_mutex& singletonCreationLock()
{
    // Never destroyed: a singleton may be asked for until the very end.
    static auto& lock = *new std::recursive_mutex;
    return lock;
}

} // namespace Tarv
