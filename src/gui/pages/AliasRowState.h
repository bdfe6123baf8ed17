#pragma once

#include "gui/pages/PortFacts.h"

// What the row of a port or an alias looks like.
struct AliasRowState
{
    enum Background
    {
        normal,
        invalid,
        alarming // a port is needed, but absent
    };

    Tarv::BString name, device;
    const char* state = "";
    const char* icon = "";
    bool isAlias = false; // whether this is an alias for another port, which `device` names
    bool isClickable = false;
    bool isDimmed = false;
    Background background = normal;
    bool isUnassigned = false; // whether no port is assigned, although one is needed

    explicit AliasRowState (const PortFacts& facts);

    // Without `all`, only ports and aliases in use are listed.
    static bool isListed (const PortFacts& facts, bool all);
};
