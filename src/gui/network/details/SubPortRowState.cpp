#include "gui/network/details/SubPortRowState.h"

using State = qtmnp::SubPortState;

SubPortLook lookOf (const SubPortFacts& facts)
{
    if (facts.isDeleted)
        return { "deleted", false, false };
    if (! facts.isOffered)
        return { "pending", true, true, true };
    if (! facts.port || (facts.port->phase == State::disconnected && facts.port->requested == 0))
        return { "closed", false, facts.hasSession };
    if ((facts.port->requested & ~facts.port->open) != 0)
        return { "pending", true, true, true };
    if (facts.port->phase != State::connected)
        return { "opening", true };
    return { facts.port->open == QTMNP_SubPort_In    ? "open IN"
             : facts.port->open == QTMNP_SubPort_Out ? "open OUT"
                                                     : "open",
             true };
}
