#pragma once

namespace Tr
{

// Who a newcomer at our server is. A peer has one session: whoever says that he is a peer whose session
// stands already, whichever side began it, waits until that one has given a sign of life, or has not.
struct StandingSession
{
    bool exists = false;
    bool hasAnswered = false;
    double secondsSinceAsked = 0;
};

enum class Newcomer
{
    isThePeer,
    isUnclear, // Look again.
    isAnother, // another computer that says the same of itself, and that nobody knows
    takesOver  // The peer has come back in another way.
};

Newcomer decideNewcomer (const StandingSession&);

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
