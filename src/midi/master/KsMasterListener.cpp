#include "midi/master/KsMasterListener.h"

#include "midi/master/KsMasterBase.h"

namespace Tr
{

KsMasterListener::~KsMasterListener()
{
    KsMasterBase::removeMasterListener (this);
}

} // namespace Tr
