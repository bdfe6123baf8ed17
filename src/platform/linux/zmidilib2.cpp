/*
 * Implements the ZMIDI functions with JACK ports that other programs can see. One Table holds the
 * virtual ports of all buses and the open connections; its lock guards the ports and their order.
 * Adding a port makes up to two JackPorts, and connecting to a side stores a Connection under a
 * handle, which also receives for that side if asked to. Sending goes from the handle to the
 * JackPort, received data from the JackPort through the Connection to the callback. Removing a
 * port forbids further callbacks but leaves the handle for ZMIDI_Disconnect.
 */
#include "platform/zmidilib2.h"

#include "platform/linux/jack_midi.h"
#include "platform/linux/midi_calls.h"
#include "platform/linux/midi_handles.h"

#include <cstdio>
#include <cstring>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace platform
{

namespace
{

// Our own codes count up from 20, so badArgument is 25. The functions also return ZMIDI_PORT_GONE
// and ZMIDI_PORT_IN_USE, and ZMIDI_GetErrorString has all of them in one switch.
enum Code
{
    success = 0,
    nameInUse = 20,
    badName,
    noSuchSide,
    handleDied,
    full,
    badArgument
};

// One opening of one side.
struct Connection : MidiReceiver
{
    Connection (std::shared_ptr<JackPort> side, ZMIDI_CALLBACK function, void* callbackContext) :
        port (std::move (side)),
        callback (function),
        context (callbackContext)
    {
    }

    bool receive (const uint8_t* data, size_t length, int64_t) override
    {
        // The data is handed on without a copy, together with the context from ZMIDI_Connect. The
        // callback is not null here, since ZMIDI_Connect demands one before it sets a receiver.
        calls.run ([&] { callback (0, data, static_cast<uint32_t> (length), context); });
        return true;
    }

    const std::shared_ptr<JackPort> port;
    const ZMIDI_CALLBACK callback;
    void* const context;
    MidiCalls calls;
};

struct Side
{
    std::shared_ptr<JackPort> port; // null: the port has no such side
    ZMIDI_HANDLE handle = 0;        // of its connection
};

struct VirtualPort
{
    ZMIDI_PORT record{};
    Side in, out;

    // ZMIDI_AddPort gives in a sending JackPort and out a receiving one, so ZMIDI_SEND leads to
    // in. Every other value gives out, which is why ZMIDI_Connect checks the direction before.
    Side& side (int direction) { return direction == ZMIDI_SEND ? in : out; }
};

// A field may be filled to its last byte and then has no terminator, so the search stops at its
// size.
template <size_t size>
std::string_view textOf (const char (&field)[size])
{
    return { field, strnlen (field, size) };
}

// Writes no terminator and does not check the size. The text has to fit, and the field has to be
// zero before, as in a new VirtualPort.
template <size_t size>
void setText (char (&field)[size], std::string_view text)
{
    std::memcpy (field, text.data(), text.size());
}

// Null and empty text are the same to the callers.
std::string_view textOf (const char* text)
{
    return text == nullptr ? std::string_view() : text;
}

// The ports of all buses in the order of their indexes. JACK only publishes them.
struct Table
{
    std::mutex lock;
    std::vector<VirtualPort> ports;
    uint32_t lastNumber = 0;
    MidiHandles<Connection> connections;

    static Table& instance()
    {
        static auto* const table = new Table(); // Never deleted: others may close their ports at exit.
        return *table;
    }

    // With the lock held. -1 and null when there is none.
    int find (std::string_view bus, int index) const
    {
        // Indexes count within one bus. With ports on the buses A, B, A, index 1 of A passes the
        // first port, skips B and returns place 2. A negative index finds nothing.
        for (size_t at = 0; at < ports.size() && index >= 0; ++at)
            if (textOf (ports[at].record.bus) == bus && index-- == 0)
                return static_cast<int> (at);
        return -1;
    }

    // The pointer leads into the vector, so it holds only until a port is added or removed and
    // must not outlive the lock.
    VirtualPort* port (std::string_view bus, int index)
    {
        const auto at = find (bus, index);
        return at < 0 ? nullptr : &ports[static_cast<size_t> (at)];
    }
};

Table& table()
{
    return Table::instance();
}

} // namespace

bool hasZmidiLibrary()
{
    return true;
}

} // namespace platform

using namespace platform;

int ZMIDI_GetVersion()
{
    return 2;
}

int ZMIDI_IsBusInstalled()
{
    return 1;
}

int ZMIDI_GetPortCount (const char* busName)
{
    const auto bus = textOf (busName);
    if (bus.empty())
        return 0;

    int count = 0;
    const std::lock_guard hold (table().lock);
    for (const auto& port : table().ports)
        if (textOf (port.record.bus) == bus)
            ++count;
    return count;
}

int ZMIDI_GetPortInfo (const char* bus, int index, ZMIDI_PORT* record)
{
    // The caller has to fill in the header before the call. On every failure the record stays as
    // it was.
    if (record == nullptr || record->header != ZMIDI_PORT_HEADER)
        return badArgument;

    const std::lock_guard hold (table().lock);
    const auto* port = table().port (textOf (bus), index);
    if (port == nullptr)
        return ZMIDI_PORT_GONE;
    *record = port->record;
    return success;
}

int ZMIDI_GetPortIndexByName (const char* busName, const char* portName)
{
    const auto bus = textOf (busName), name = textOf (portName);
    // An empty name would match a port that lacks one side, because that side's name is empty.
    if (name.empty())
        return -1;

    int index = 0;
    const std::lock_guard hold (table().lock);
    for (const auto& port : table().ports)
    {
        if (textOf (port.record.bus) != bus)
            continue;
        if (textOf (port.record.inName) == name || textOf (port.record.outName) == name)
            return index;
        // Counts the ports of this bus alone, so the result fits the index that Table::find
        // expects. It can shift as soon as a port is removed.
        ++index;
    }
    return -1;
}

int ZMIDI_AddPort (const char* busName, const char* inText, const char* outText, int)
{
    const auto bus = textOf (busName), inName = textOf (inText), outName = textOf (outText);
    VirtualPort added;
    auto& record = added.record;
    constexpr size_t longestName = sizeof (record.inName) - 1;
    // At least one side needs a name. The bus may fill its whole field, while the names leave room
    // for a terminator.
    if (bus.empty() || bus.size() > sizeof (record.bus) || (inName.empty() && outName.empty())
        || inName.size() > longestName || outName.size() > longestName)
        return badName;

    record.header = ZMIDI_PORT_HEADER;
    // The sides are bits: 1 for in, 2 for out, 3 for both.
    record.kind = (inName.empty() ? 0 : 1) + (outName.empty() ? 0 : 2);
    setText (record.bus, bus);
    setText (record.inName, inName);
    setText (record.outName, outName);

    // In a JACK client a name is unique whatever the port's direction.
    if (! inName.empty())
        added.in.port = std::make_shared<JackPort> (JackPort::Direction::sending, std::string (inName));
    // The suffix keeps both sides apart: a port with "Loop" as both names becomes "Loop" and "Loop
    // (play)".
    if (! outName.empty())
        added.out.port =
            std::make_shared<JackPort> (JackPort::Direction::receiving, std::string (outName) + " (play)");

    auto& midi = JackMidi::instance();
    {
        const std::lock_guard hold (table().lock);
        // Compares in with in and out with out on the same bus. Empty names are left out, or two
        // ports without the same side would clash. Nothing has been handed to JACK yet, so
        // returning here needs no cleanup.
        for (const auto& port : table().ports)
            if (textOf (port.record.bus) == bus
                && ((! inName.empty() && textOf (port.record.inName) == inName)
                    || (! outName.empty() && textOf (port.record.outName) == outName)))
                return nameInUse;

        // Counted under the lock and not reused after a removal. The first port gets "port
        // 00000001".
        record.number = ++table().lastNumber;
        std::snprintf (record.identifier, sizeof (record.identifier), "port %08X", record.number);
        for (const auto* side : { &added.in, &added.out })
            if (side->port != nullptr)
                midi.add (side->port);
        table().ports.push_back (std::move (added));
    }
    // Follows the release of the lock, so other ZMIDI calls need not wait for it.
    midi.publish();
    return success;
}

int ZMIDI_RemovePort (const char* bus, int index)
{
    auto& midi = JackMidi::instance();
    {
        const std::lock_guard hold (table().lock);
        const auto at = table().find (textOf (bus), index);
        if (at < 0)
            return ZMIDI_PORT_GONE;

        // The connections stay until they are closed, so that the close can wait for a running callback.
        const auto place = table().ports.begin() + at;
        for (const auto* side : { &place->in, &place->out })
        {
            if (side->port != nullptr)
                midi.remove (side->port);
            // A side without a connection has the handle 0 and is passed over.
            if (const auto connection = table().connections.find (side->handle))
                connection->calls.forbid();
        }
        // Ports of the same bus behind this one move down by one index.
        table().ports.erase (place);
    }
    midi.publish();
    return success;
}

int ZMIDI_Connect (const char* bus, int index, int direction, ZMIDI_CALLBACK callback, void* context,
                   ZMIDI_HANDLE* handle)
{
    const bool isReceiving = direction == ZMIDI_RECEIVE;
    // A callback is needed for receiving only; a sending connection may pass null.
    if (handle == nullptr || (! isReceiving && direction != ZMIDI_SEND)
        || (isReceiving && callback == nullptr))
        return badArgument;

    const std::lock_guard hold (table().lock);
    auto* port = table().port (textOf (bus), index);
    if (port == nullptr)
        return ZMIDI_PORT_GONE;
    auto& side = port->side (direction);
    if (side.port == nullptr)
        return noSuchSide;
    // Each side takes one connection at a time. ZMIDI_Disconnect sets the handle back to 0 and so
    // frees the side.
    if (side.handle != 0)
        return ZMIDI_PORT_IN_USE;

    const auto connection = std::make_shared<Connection> (side.port, callback, context);
    side.handle = table().connections.add (connection);
    *handle = side.handle;
    // Comes last, so that the caller's handle is filled in before the first data can reach the
    // callback.
    if (isReceiving)
        side.port->setReceiver (connection);
    return success;
}

int ZMIDI_Disconnect (ZMIDI_HANDLE handle, int)
{
    std::shared_ptr<Connection> connection;
    {
        const std::lock_guard hold (table().lock);
        connection = table().connections.take (handle);
        // An unknown handle counts as success, so disconnecting twice does no harm.
        if (connection == nullptr)
            return success;
        connection->port->setReceiver (nullptr);
        // Frees the side for the next ZMIDI_Connect. If the port was removed before, no side has
        // this handle and the loop changes nothing.
        for (auto& port : table().ports)
            for (auto* side : { &port.in, &port.out })
                if (side->handle == handle)
                    side->handle = 0;
    }
    // Runs without the lock, because it can wait for a running callback, and that callback may
    // itself call a function that needs the lock.
    connection->calls.close();
    return success;
}

int ZMIDI_Send (ZMIDI_HANDLE handle, const uint8_t* data, uint32_t length)
{
    const auto connection = table().connections.find (handle);
    // The handle outlives a removed port, so finding it is not enough and the state of its calls
    // is asked too.
    if (connection == nullptr || connection->calls.isClosed())
        return handleDied;
    // A handle that was opened for receiving is refused here.
    if (data == nullptr || connection->port->direction != JackPort::Direction::sending)
        return badArgument;
    return connection->port->send (data, length) ? success : full;
}

// The texts are literals and must not be freed. An unknown code gives null, which the caller has
// to expect.
const char* ZMIDI_GetErrorString (int code)
{
    switch (code)
    {
        case success:
            return "There is no error.";
        case ZMIDI_PORT_GONE:
            return "The port is gone.";
        case ZMIDI_PORT_IN_USE:
            return "The port is in use.";
        case nameInUse:
            return "Another port has this name.";
        case badName:
            // The number in this text is separate from longestName in ZMIDI_AddPort, so a change
            // of the name fields has to be made here too.
            return "The port needs a name of at most 80 bytes.";
        case noSuchSide:
            return "The port has no side for this direction.";
        case handleDied:
            return "The port was closed.";
        case full:
            return "The port does not take so much data at once.";
        case badArgument:
            return "The call is wrong.";
        default:
            return nullptr;
    }
}
