#pragma once

#include "foundation/BString.h"

#include <cstdint>

namespace Tr
{

enum class DeviceState : uint32_t
{
    closed,
    open, // in every direction that the device has
    inputOpen,
    outputOpen,
    unplugged, // known, but absent
    pending,   // requested in every direction, but not available
    pendingInput,
    pendingOutput,
    unassigned, // an alias that stands for no device
    destroyed   // for good
};

Tarv::BString toText (DeviceState state);

// Directions are sets of these two bits. `has` is the set of the device.
constexpr uint32_t deviceInput = 1;
constexpr uint32_t deviceOutput = 2;
constexpr uint32_t deviceBoth = deviceInput | deviceOutput;

constexpr bool isAvailable (DeviceState state)
{
    return state <= DeviceState::outputOpen;
}

// The first two return the directions that are open or pending in a state. The last two return the state in
// which the given directions are open or pending. If no direction is given, openState returns `closed` and
// pendingState returns `unplugged`.
uint32_t openDirections (DeviceState state, uint32_t has);
uint32_t pendingDirections (DeviceState state, uint32_t has);
DeviceState openState (uint32_t directions, uint32_t has);
DeviceState pendingState (uint32_t directions, uint32_t has);

} // namespace Tr
