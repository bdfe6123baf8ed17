#pragma once

#include "platform/linux/midi/alsa_client.h"
#include "support/SysEx.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace support
{

// Another program at ALSA's sequencer. Its one port is connected in both directions to one port of the hub.
class AlsaProgram
{
public:
    using Bytes = std::vector<uint8_t>;

    explicit AlsaProgram (const std::string& partner);

    // Sends a message. A long one is sent in pieces, because the queues of programs are small.
    void send (const Bytes& message) const;

    // Returns the next `count` bytes, or fewer if no more come for 20 s.
    Bytes receive (size_t count) const;

    std::optional<platform::AlsaPortRecord> found; // the hub's port; empty if there is none

private:
    std::unique_ptr<platform::AlsaClient> client;
    int port = -1;
};

} // namespace support
