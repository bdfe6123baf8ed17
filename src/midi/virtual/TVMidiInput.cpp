#include "midi/virtual/TVMidiInput.h"

#include "foundation/Clock.h"
#include "midi/virtual/ZMIDIFactory.h"

namespace Tr
{

TVMidiInput::~TVMidiInput()
{
    close();
}

bool TVMidiInput::openImpl (Tarv::BStringList* messages)
{
    auto* factory = ZMIDIFactory::getExisting();
    if (factory == nullptr)
        return false;

    const auto callback = [] (uintptr_t, const uint8_t* data, uint32_t length, void* self)
    { static_cast<TVMidiInput*> (self)->received (data, length); };
    const auto connection = factory->connect (*getDescriptor(), callback, this, messages);
    handle = static_cast<int64_t> (connection);
    return connection != 0;
}

void TVMidiInput::closeImpl (int64_t oldHandle)
{
    if (oldHandle != 0)
        ZMIDI_Disconnect (static_cast<ZMIDI_HANDLE> (oldHandle), ZMIDI_RECEIVE);
}

void TVMidiInput::received (const uint8_t* data, uint32_t length)
{
    // The message may make the manager give this port up.
    if (const auto self = weak_from_this().lock())
        deliver (data, static_cast<int> (length), Tarv::steadyMicroseconds());
}

} // namespace Tr
