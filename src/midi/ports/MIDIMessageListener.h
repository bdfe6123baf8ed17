#pragma once

namespace Tr
{

class MIDIAlias;
struct MIDIMessage;

// Sees messages on their way, on the thread that carries them: it must be quick, and any thread may call.
//
// Clearing `goOn` on an incoming message keeps it from the routes of its port. Clearing it on an outgoing
// one takes the message: neither further listeners nor the port nor its routes get it.
class MIDIMessageListener
{
public:
    virtual ~MIDIMessageListener() = default;
    virtual void receive (MIDIAlias* alias, MIDIMessage& message, bool& goOn) = 0;

    // Lower ones are called first. Read when the listener joins a list.
    virtual int priority() const { return 50; }
};

} // namespace Tr
