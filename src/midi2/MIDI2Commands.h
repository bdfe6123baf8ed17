#pragma once

namespace Tarv
{
class BStringList;
}

namespace Tr
{

class MIDI2Factory;

// Executes the MIDI 2.0 commands of a command line, and removes them and their values from it. Call this
// inside the factory's work.
void runMIDI2Commands (MIDI2Factory&, Tarv::BStringList& arguments);

} // namespace Tr
