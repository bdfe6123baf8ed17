#include "qtmnp/hub/AcceptanceRules.h"

namespace Tr
{

Acceptance decideAcceptance (const ConnectionRequestFacts& facts)
{
    if (! facts.hasWholeIdentity)
        return Acceptance::incompleteIdentity;
    if (facts.isVetoed)
        return Acceptance::vetoed;
    if (facts.allowsAll)
        return Acceptance::accepted;
    if (facts.isInRejectList)
        return Acceptance::rejected;
    if (facts.isInAcceptList)
        return Acceptance::accepted;
    if (facts.gavePassword && facts.trustsPassword)
        return Acceptance::acceptedByPassword;
    return facts.isRemembered ? Acceptance::acceptedAsRemembered : Acceptance::askUser;
}

} // namespace Tr
