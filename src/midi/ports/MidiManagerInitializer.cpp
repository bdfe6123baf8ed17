#include "midi/ports/MidiManagerInitializer.h"

#include "midi/ports/MidiManager.h"

namespace Tr
{

MidiManagerInitializer::~MidiManagerInitializer()
{
    MidiManager::removeInitializer (this);
}

} // namespace Tr
