#pragma once

namespace Tr
{

// Who may connect, as soon as the password is right or none is asked for.
struct ConnectionRequestFacts
{
    bool hasWholeIdentity = false;
    bool isVetoed = false; // by a listener
    bool allowsAll = false;
    bool isInRejectList = false;
    bool isInAcceptList = false;
    bool isRemembered = false; // It was connected before, and the user did not end that.
    bool gavePassword = false;
    bool trustsPassword = true; // A client with the password needs no question.
    bool lacksBond = false;     // Whom it says it is could prove that: see PeerBond.
};

enum class Acceptance
{
    incompleteIdentity,
    vetoed,
    accepted,
    rejected,
    acceptedByPassword,
    acceptedAsRemembered,
    askUser
};

Acceptance decideAcceptance (const ConnectionRequestFacts&);

} // namespace Tr
