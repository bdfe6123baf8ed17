#pragma once

#include "qtmnp/session/SubPortRules.h"

#include <optional>

// The table behind the row of a Direct MIDI port.

struct SubPortFacts
{
    bool isDeleted = false;                  // The row fades away.
    bool isOffered = false;                  // Else it is only remembered.
    bool hasSession = false;                 // The peer is connected.
    std::optional<qtmnp::SubPortState> port; // There is none before it was first wanted.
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
