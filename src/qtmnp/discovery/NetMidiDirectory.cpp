#include "qtmnp/discovery/NetMidiDirectory.h"

#include "foundation/Clock.h"

namespace Tr
{

NetMidiDirectory::NetMidiDirectory (Owner& manager) :
    UDP_MIDI_Directory ("NetDirectory"),
    owner (manager),
    coalescer (this, 300, false, "DirectoryListenerCoalescer")
{
}

NetMidiDirectory::~NetMidiDirectory()
{
    stop();
    coalescer.stopAndWait();
}

// Each change puts the notice off, but not for ever: somebody may send changes
// without end.
void NetMidiDirectory::scheduleNotice()
{
    const auto now = Tarv::longMillisecondsSinceStart();
    int64_t first = -1;
    if (firstChange.compare_exchange_strong (first, now) || now - first < 1000)
        coalescer.start();
}

void NetMidiDirectory::onTimer (Tarv::BTimer*)
{
    firstChange = -1;
    owner.directoryChanged();
}

double NetMidiDirectory::lastContactTime (const NetMidiIdentity& peer)
{
    return std::max (UDP_MIDI_Directory::lastContactTime (peer), owner.lastContactTime (peer));
}

qResult NetMidiDirectory::restartSocket()
{
    owner.checkHostNameChange();
    return UDP_MIDI_Directory::restartSocket();
}

} // namespace Tr
