#include "qtmnp/hub/AcceptanceRules.h"

namespace Tr
{

// Whoever only says that he is a friend needs the user's word, whatever lists the friend stands in.
Acceptance decideAcceptance (const ConnectionRequestFacts& facts)
{
    if (! facts.hasWholeIdentity)
        return Acceptance::incompleteIdentity;
    if (facts.isVetoed)
        return Acceptance::vetoed;
    if (facts.allowsAll && ! facts.lacksBond)
        return Acceptance::accepted;
    if (facts.isInRejectList && ! facts.allowsAll)
        return Acceptance::rejected;
    if (facts.isInAcceptList && ! facts.lacksBond)
        return Acceptance::accepted;
    if (facts.gavePassword && facts.trustsPassword)
        return Acceptance::acceptedByPassword;
    return facts.isRemembered && ! facts.lacksBond ? Acceptance::acceptedAsRemembered : Acceptance::askUser;
}

} // namespace Tr
