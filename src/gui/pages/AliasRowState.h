#pragma once

#include "gui/pages/PortFacts.h"

// What the row of a port or an alias looks like.
struct AliasRowState
{
    enum Background
    {
        normal,
        invalid,
        alarming // Somebody needs a port that isn't there.
    };

    Tarv::BString name, device;
    const char* state = "";
    const char* icon = "";
    bool isAlias = false; // It stands for another port, which is shown too.
    bool isClickable = false;
    bool isDimmed = false;
    Background background = normal;
    bool isUnassigned = false; // ...though it is needed.

    explicit AliasRowState (const PortFacts& facts);

    // Without `all` only what is in use.
    static bool isListed (const PortFacts& facts, bool all);
};
