#pragma once

#include "platform/linux/midi/alsa_devices.h"
#include "platform/lock.h"

#include <alsa/asoundlib.h>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace platform
{

// One client of ALSA's sequencer, called "TarvNet". One thread receives; any thread sends and changes ports.
class AlsaClient
{
public:
    // Null when it fails; then `error` is a number of errno.
    static std::unique_ptr<AlsaClient> open (int& error);
    ~AlsaClient();

    AlsaClient (const AlsaClient&) = delete;
    AlsaClient& operator= (const AlsaClient&) = delete;

    int number() const { return id; }

    // --- Ports. Negative: an error number of errno. ---------------------------------------------------

    struct PortKind
    {
        unsigned capabilities = 0, type = 0;
    };

    int makePort (const std::string& name, PortKind, int wantedNumber = -1); // below 0: any
    void setKind (int port, PortKind); // It keeps its number and connections.
    void deletePort (int port);

    int connect (snd_seq_addr_t from, snd_seq_addr_t to);
    int countSenders (int port) const; // programs and devices that play there
    bool isConnected (int port) const; // in whichever direction

    // With devices of the kernel, from and to.
    using Connections = std::vector<std::pair<snd_seq_addr_t, snd_seq_addr_t>>;
    Connections connectionsToDevices (int port) const;

    // Waits until a device has played what it got, for 10 s at most. So does `deletePort`. Nobody else can
    // use this client meanwhile.
    void disconnect (snd_seq_addr_t from, snd_seq_addr_t to);

    // The same when others disconnect from that device, which nobody can connect to meanwhile.
    void waitForThoseWhoLeave (snd_seq_addr_t device) const;

    // Of all clients.
    std::vector<AlsaPortRecord> listPorts() const;

    // --- Messages. Neither waits. ---------------------------------------------------------------------

    // One whole short message, or a piece of a SysEx, to all that are connected to the port.
    void send (int port, const uint8_t* data, size_t length);

    // Null when nothing is there. Then `isOverrun` tells whether the kernel has dropped what was there.
    const snd_seq_event_t* receive (bool& isOverrun);
    int descriptor() const;

    // As bytes: a piece of a SysEx, or one or more whole messages of three bytes. Valid until the next call.
    std::span<const uint8_t> decode (const snd_seq_event_t&);

private:
    explicit AlsaClient (snd_seq_t*);

    snd_seq_t* const handle;
    const int id;
    Mutex sendLock; // also for the library's buffer
    snd_midi_event_t* encoder GUARDED_BY (sendLock) = nullptr;
    snd_midi_event_t* decoder = nullptr;
    uint8_t decoded[16] = {};
};

} // namespace platform
