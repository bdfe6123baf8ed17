#pragma once

#include "midi/ports/MIDIMessageListener.h"
#include "midi/ports/MidiManager.h"
#include "support/EventQueue.h"

namespace Tr
{

// Records the messages that arrive at the ports of this computer: "90 3C 40".
class HeardMessages : public MIDIMessageListener
{
public:
    HeardMessages() { MidiManager::instance()->addMessageListener (this); }

    ~HeardMessages() override { MidiManager::instance()->messageListeners.remove (this); }

    void receive (MIDIAlias*, MIDIMessage& message, bool&) override
    {
        events.add (Tarv::BString::hexDump (message.data, message.length).c_str());
    }

    support::EventQueue events;
};

} // namespace Tr
