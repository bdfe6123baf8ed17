#pragma once

#include "qtmnp/session/SubPortRules.h"

#include <optional>

// What the row of a Direct MIDI port shows is decided by a table. These are the facts that the table needs.

struct SubPortFacts
{
    bool isDeleted = false;                  // whether the row fades away
    bool isOffered = false;                  // false: the port is only remembered
    bool hasSession = false;                 // whether the peer is connected
    std::optional<qtmnp::SubPortState> port; // empty until the port is requested for the first time
};

struct SubPortLook
{
    bool operator== (const SubPortLook&) const = default;

    const char* text = "";
    bool isOn = false;
    bool canSwitch = true;
    bool isPending = false;
};

SubPortLook lookOf (const SubPortFacts& facts);
