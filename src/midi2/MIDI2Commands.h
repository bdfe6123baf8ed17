#pragma once

namespace Tarv
{
class BStringList;
}

namespace Tr
{

class MIDI2Factory;

// Runs the commands about MIDI 2.0 in a command line and takes them out of it, each with its values. Part of
// the factory's work.
void runMIDI2Commands (MIDI2Factory&, Tarv::BStringList& arguments);

} // namespace Tr
