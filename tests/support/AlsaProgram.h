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

// Another program at ALSA's sequencer: one port, connected to one port of the hub, which it plays and hears.
class AlsaProgram
{
public:
    using Bytes = std::vector<uint8_t>;

    explicit AlsaProgram (const std::string& partner);

    // One message; a long one in pieces, as the queues of programs are small.
    void send (const Bytes& message) const;

    // The next bytes, as many as that; fewer when no more came.
    Bytes receive (size_t count) const;

    std::optional<platform::AlsaPortRecord> found; // the partner

private:
    std::unique_ptr<platform::AlsaClient> client;
    int port = -1;
};

} // namespace support
