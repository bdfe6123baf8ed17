#pragma once

#include "transports/netmidi2/M2NetPacket.h"

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>

namespace Tr
{

// Sends UMP packets as numbered commands, so that a peer that misses some gets them all the same: each new
// command takes the two before it along, the newest ones go out again some times after the last, and the
// last 4096 are kept for peers that ask. Plain code; one thread at a time uses it.
class UmpSendQueue
{
public:
    using Send = std::function<void (const M2NetPacketW&)>;

    explicit UmpSendQueue (Send sendDatagram) : send (std::move (sendDatagram)) {}

    // Begins with number 0, unless it is open. What was kept while a reset was under way goes first.
    void open();

    // Begins anew with number 0 when it is open: the peer has asked for a reset.
    void restart();

    // A reset is under way: short messages wait, as far as there is room for them.
    void hold();

    void close();

    // False before the first session, and between two. Then nothing that is added arrives.
    bool isTaking() const { return state != State::closed; }

    // One packet; the pieces of a SysEx are gathered until a command is full. False when it was dropped.
    bool add (std::span<const uint8_t> packet);

    // Every 50 ms while it returns true.
    bool tick();

    // The newest command once more; an empty one when there was none.
    void repeatNewest();

    // Sends commands again, from that number on; without a count all of them. Old notes that are over don't
    // begin any more. The first command that is no longer there, if any.
    std::optional<uint16_t> retransmit (uint16_t first, uint16_t count);

private:
    static constexpr size_t mostBytes = 256, ringSize = 4096;

    enum class State
    {
        closed,
        held,
        open
    };

    // As it goes out.
    struct Command
    {
        std::array<uint8_t, 4 + mostBytes> bytes;
        int tick;

        std::span<const uint8_t> whole() const { return { bytes.data(), 4 + size_t{ 4 } * bytes[1] }; }
    };

    bool acceptSysEx (std::span<const uint8_t> packet);
    void flush (bool isNew);
    void addLatest (M2NetPacketW&, uint16_t count) const;
    void leaveOutOldNotes (uint16_t first);

    const Send send;
    State state = State::closed;
    std::array<uint8_t, mostBytes> pending; // of the next command
    size_t pendingBytes = 0;
    bool isInSysEx = false, skipsSysEx = false; // its beginning is lost

    std::unique_ptr<Command[]> ring; // by number; made for the first session
    uint16_t next = 0, kept = 0;
    int ticks = 0, lastNew = 0;
};

} // namespace Tr
