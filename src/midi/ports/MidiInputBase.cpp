#include "midi/ports/MidiInputBase.h"

#include "foundation/ErrorMessageCallback.h"

#include <utility>

namespace Tr
{

namespace
{

constexpr int mostDeliveries = 8192;         // at the same time, nested ones included
constexpr int mostDirectRealtimeBytes = 128; // of those, before they have to wait too
constexpr int mostPasses = 8192;             // over what came in during the pass before

thread_local int deliveriesOfThread = 0;

} // namespace

// Counts the calls in progress.
class MidiInputBase::Delivery
{
public:
    explicit Delivery (MidiInputBase& port) : input (port), count (++port.depth) { ++deliveriesOfThread; }

    ~Delivery()
    {
        --deliveriesOfThread;
        --input.depth;
    }

    Delivery (const Delivery&) = delete;
    Delivery& operator= (const Delivery&) = delete;

private:
    MidiInputBase& input;

public:
    const int count;
};

// Hands complete messages on, with the time and the source of the message that brought the bytes.
class MidiInputBase::ParsedMessages final : public ByteParser::Output
{
public:
    ParsedMessages (MidiInputBase& port, DataListener& listenerOfPort, const MIDIMessage& bytes) :
        input (port),
        listener (listenerOfPort),
        carrier (bytes)
    {
    }

    void parsed (const uint8_t* data, int length) override
    {
        if (length == 1 && ! input.isWanted (*data))
            return;

        MIDIMessage message (data, length, carrier.timestamp);
        message.source = carrier.source;
        listener.dataReceived (input, message);
    }

private:
    MidiInputBase& input;
    DataListener& listener;
    const MIDIMessage& carrier;
};

void MidiInputBase::Queue::add (const MIDIMessage& message, bool injected)
{
    bytes.insert (bytes.end(), message.data, message.data + message.length);
    pieces.push_back ({ message.length, injected });
}

void MidiInputBase::Queue::clear()
{
    bytes.clear();
    pieces.clear();
}

MidiInputBase::MidiInputBase (std::unique_ptr<MidiDeviceDescriptor> portDescriptor) :
    MidiDeviceBase (std::move (portDescriptor))
{
}

bool MidiInputBase::isThreadDelivering()
{
    return deliveriesOfThread > 0;
}

bool MidiInputBase::isWanted (uint8_t realtimeByte) const
{
    return (realtimeByte != 0xFE || passActiveSensing) && (realtimeByte != 0xF8 || passClock);
}

int MidiInputBase::deliver (MIDIMessage& message)
{
    return take (message, false);
}

int MidiInputBase::inject (MIDIMessage& message)
{
    return take (message, true);
}

void MidiInputBase::deliverWhole (MIDIMessage& message)
{
    auto* listener = dataListener.load();
    if (listener == nullptr || (message.length == 1 && ! isWanted (message.data[0])))
        return;

    const Delivery delivery (*this);
    listener->dataReceived (*this, message);
}

int MidiInputBase::take (MIDIMessage& message, bool injected)
{
    auto* listener = dataListener.load();
    if (listener == nullptr)
        return -1;

    const Delivery delivery (*this);
    if (delivery.count >= mostDeliveries)
    {
        Tarv::logError ("%s: MIDI feedback (data lost)", displayName().c_str());
        return 0;
    }

    if (message.length == 1 && message.data[0] >= 0xF8 && delivery.count < mostDirectRealtimeBytes)
    {
        if (! isWanted (message.data[0]))
            return 0;
        listener->dataReceived (*this, message);
        return 1;
    }

    {
        const std::lock_guard hold (queueLock);
        if (isParsing)
        {
            waiting.add (message, injected);
            return message.length;
        }
        isParsing = true;
    }
    ParsedMessages output (*this, *listener, message);
    const auto result = parserFor (injected).parse (message.data, message.length, output);
    return result + drain (output);
}

// Parses what came in meanwhile, until there is nothing left.
int MidiInputBase::drain (ParsedMessages& output)
{
    int result = 0;
    for (int pass = 0; takeQueue(); ++pass)
    {
        if (pass == mostPasses)
            Tarv::logError ("%s: recursive MIDI feedback (data lost)", displayName().c_str());
        if (pass >= mostPasses)
            continue;

        const auto* bytes = draining.bytes.data();
        for (const auto& piece : draining.pieces)
        {
            result += parserFor (piece.injected).parse (bytes, piece.length, output);
            bytes += piece.length;
        }
    }
    return result;
}

// Moves the queue to `draining`. When there is nothing to take, this call is no longer the parsing one.
bool MidiInputBase::takeQueue()
{
    const std::lock_guard hold (queueLock);
    if (std::exchange (resetWanted, false))
        resetParsers();

    draining.clear();
    std::swap (waiting, draining);
    isParsing = ! draining.pieces.empty();
    return isParsing;
}

void MidiInputBase::resetParsers()
{
    received.reset();
    injectedBytes.reset();
}

void MidiInputBase::onClosed()
{
    const std::lock_guard hold (queueLock);
    if (isParsing)
        resetWanted = true; // The call that parses does it.
    else
        resetParsers();
}

} // namespace Tr
