#include "midi/virtual/TVMidiOutput.h"

#include "midi/virtual/ZMIDIFactory.h"

namespace Tr
{

TVMidiOutput::~TVMidiOutput()
{
    close();
}

bool TVMidiOutput::openImpl (Tarv::BStringList* messages)
{
    auto* factory = ZMIDIFactory::getExisting();
    if (factory == nullptr)
        return false;

    const auto connection = factory->connect (*getDescriptor(), nullptr, nullptr, messages);
    handle = static_cast<int64_t> (connection);
    return connection != 0;
}

void TVMidiOutput::closeImpl (int64_t oldHandle)
{
    if (oldHandle != 0)
        ZMIDI_Disconnect (static_cast<ZMIDI_HANDLE> (oldHandle), ZMIDI_SEND);
}

bool TVMidiOutput::send (const MIDIMessage& message)
{
    return isOpen() && message.length > 0
           && ZMIDI_Send (static_cast<ZMIDI_HANDLE> (handle.load()), message.data,
                          static_cast<uint32_t> (message.length))
                  == 0;
}

} // namespace Tr
