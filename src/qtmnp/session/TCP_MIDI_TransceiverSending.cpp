#include "foundation/ErrorMessageCallback.h"
#include "qtmnp/session/TCP_MIDI_Transceiver.h"

#include <algorithm>
#include <cerrno>

using Tarv::BString;

std::shared_ptr<TCP_MIDI_Transceiver::Connection> TCP_MIDI_Transceiver::getConnected() const
{
    const std::lock_guard hold (lock);
    return status.connected ? connection : nullptr;
}

TCP_MIDI_Transceiver::Sending::Sending (TCP_MIDI_Transceiver* sender) :
    session (sender),
    used (sender == nullptr ? nullptr : sender->getConnected())
{
}

TCP_MIDI_Transceiver::Sending::~Sending()
{
    if (wasUsed)
        session->finishSending (used, error);
}

bool TCP_MIDI_Transceiver::Sending::send (uint8_t type, qtmnp::Bytes first, qtmnp::Bytes second)
{
    if (used == nullptr || error != 0)
        return false;
    wasUsed = true;
    error = used->send (type, first, second);
    return error == 0;
}

void TCP_MIDI_Transceiver::sendPacket (uint8_t type, qtmnp::Bytes first, qtmnp::Bytes second)
{
    Sending (this).send (type, first, second);
}

void TCP_MIDI_Transceiver::sendMidi (const uint8_t* bytes, int length)
{
    sendRun (QTMNP_MT_MIDI, midiRun, bytes, length);
}

void TCP_MIDI_Transceiver::sendOsc (const uint8_t* bytes, int length)
{
    sendRun (QTMNP_MT_OSC, oscRun, bytes, length);
}

void TCP_MIDI_Transceiver::sendRun (uint8_t type, std::mutex& run, const uint8_t* bytes, int length)
{
    Sending out (this);
    const std::lock_guard hold (run);
    qtmnp::Bytes rest (bytes, static_cast<size_t> (std::max (length, 0)));
    while (! rest.empty())
    {
        const auto part = rest.first (std::min (rest.size(), qtmnp::maxPayload));
        if (! out.send (type, part))
            return;
        rest = rest.subspan (part.size());
    }
}

void TCP_MIDI_Transceiver::finishSending (const std::shared_ptr<Connection>& used, int error)
{
    if (error == 0)
        used->heartbeat.packetSent (clock.load()());
    else if (error == EPIPE || error == ECONNRESET)
        return; // The peer has left. Its reason may wait to be read, so the session's thread ends this.
    else if (used->isOpen() && isCurrent (used)) // else the session is ending already
    {
        Tarv::logError ("%s(T):transmitPacket: errno=%d. isConnected()=%d ", logTag.c_str(), error,
                        getStatus().connected);
        onError (BString::format ("send error %d", error));
    }
}
