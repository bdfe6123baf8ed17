#pragma once

namespace Tr
{

class MIDIAlias;
struct MIDIMessage;

// Gets the messages that pass through the hub, on the thread that carries them. Any thread may call it, and
// it must return quickly.
//
// If it clears `goOn` on an incoming message, the routes of the port don't get the message. If it clears
// `goOn` on an outgoing message, nothing else gets the message: no further listener, not the port and not its
// routes.
class MIDIMessageListener
{
public:
    virtual ~MIDIMessageListener() = default;
    virtual void receive (MIDIAlias* alias, MIDIMessage& message, bool& goOn) = 0;

    // Listeners with a lower priority are called first. The value is read when the listener is added.
    virtual int priority() const { return 50; }
};

} // namespace Tr
