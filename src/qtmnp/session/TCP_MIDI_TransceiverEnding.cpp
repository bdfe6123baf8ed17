#include "foundation/WaitForEnd.h"
#include "platform/lock.h"
#include "qtmnp/session/TCP_MIDI_Transceiver.h"

using Tarv::BString;
using Tr::DisconnectCode;

namespace
{

const std::thread::id noThread;

qtmnp::Bytes toPayload (const BString& text)
{
    return { reinterpret_cast<const uint8_t*> (text.c_str()), static_cast<size_t> (text.length()) };
}

} // namespace

void TCP_MIDI_Transceiver::end (const Tr::SessionEnd& why)
{
    {
        const Lock hold (lock);
        const bool isActive =
            status.connected || status.connecting || status.peerCapabilities != 0 || connection != nullptr;
        if (endingThread != noThread || ! isActive)
            return;
        endingThread = std::this_thread::get_id();
        lastEnd = why;
        if (lastError.isEmpty() && why.code != DisconnectCode::dropped)
            lastError = why.text;
    }

    detachPorts();

    End end{ {}, why.text, false };
    std::shared_ptr<Connection> closing;
    bool wasConnected = false;
    {
        const Lock hold (lock);
        end.peer = remoteIdentity;
        end.hadSession = status.connected || status.connecting || status.established;
        wasConnected = status.connected;
        status = {};
        closing.swap (connection);
    }
    if (closing != nullptr && wasConnected && closing->isOpen())
        closing->closeWith (QTMNP_MT_Disconnect, toPayload (why.text));
    else if (closing != nullptr)
        closing->close();
    stop();

    {
        const Lock hold (lock);
        if (establishingThread != noThread && establishingThread != std::this_thread::get_id())
        {
            endingThread = establishingThread;
            endToReport = end;
            return;
        }
    }
    reportEnd (end);
}

void TCP_MIDI_Transceiver::reportEnd (const End& end)
{
    if (end.hadSession)
    {
        onDisconnected (end.peer, end.reason);
        if (! isDestroyed())
            notifyStateChanged();
    }
    endSubPorts();

    const Lock hold (lock);
    endingThread = noThread;
    ended.notify_all();
}

void TCP_MIDI_Transceiver::disconnect (const BString& reason)
{
    if (const auto current = getConnection())
    {
        current->close();
        if (reason.isEmpty())
            end ({ DisconnectCode::lost, "remote closed" });
        else
            onError ("remote " + reason);
    }
    else
        onError (reason);
}

void TCP_MIDI_Transceiver::endAsStale()
{
    if (const auto current = getConnection())
        current->close();
    end ({ DisconnectCode::silent, "stale connection" });
}

bool TCP_MIDI_Transceiver::isEnding() const
{
    const Lock hold (lock);
    return endingThread != noThread;
}

bool TCP_MIDI_Transceiver::isInsideEnd() const
{
    const Lock hold (lock);
    return endingThread == std::this_thread::get_id();
}

bool TCP_MIDI_Transceiver::waitForEnd()
{
    Lock hold (lock);
    if (endingThread == std::this_thread::get_id())
        return false;
    Tarv::waitForEnd (ended, hold, "the end of a session with " + remoteIdentity.name,
                      [this]() REQUIRES (lock) { return endingThread == noThread; });
    return true;
}
