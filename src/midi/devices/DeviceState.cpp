#include "midi/devices/DeviceState.h"

#include <cstddef>

namespace Tr
{

using State = DeviceState;

namespace
{

uint32_t directionsOf (State state, uint32_t has, State both, State onlyInput, State onlyOutput)
{
    return state == both ? has : state == onlyInput ? deviceInput : state == onlyOutput ? deviceOutput : 0;
}

State stateOf (uint32_t directions, uint32_t has, State none, State both, State onlyInput, State onlyOutput)
{
    directions &= has;
    return directions == 0             ? none
           : directions == has         ? both
           : directions == deviceInput ? onlyInput
                                       : onlyOutput;
}

} // namespace

Tarv::BString toText (State state)
{
    static constexpr const char* texts[] = { "closed",     "open",     "input open",      "output open",
                                             "unplugged",  "pending",  "pending (input)", "pending (output)",
                                             "unassigned", "destroyed" };
    return texts[static_cast<size_t> (state)];
}

uint32_t openDirections (State state, uint32_t has)
{
    return directionsOf (state, has, State::open, State::inputOpen, State::outputOpen);
}

uint32_t pendingDirections (State state, uint32_t has)
{
    return directionsOf (state, has, State::pending, State::pendingInput, State::pendingOutput);
}

State openState (uint32_t directions, uint32_t has)
{
    return stateOf (directions, has, State::closed, State::open, State::inputOpen, State::outputOpen);
}

State pendingState (uint32_t directions, uint32_t has)
{
    return stateOf (directions, has, State::unplugged, State::pending, State::pendingInput,
                    State::pendingOutput);
}

} // namespace Tr
