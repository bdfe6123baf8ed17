#pragma once

#include "qtmnp/session/SubPortRules.h"

#include <optional>

// The state of a Direct MIDI port. lookOf() decides by these facts what the row of the port shows.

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
