#include "gui/network/list/NetMIDIHostEntryProvider.h"

#include "gui/network/list/NetMIDIHostEntry.h"
#include "netmidi/peers/NetworkProtocol.h"

#include <utility>

NetMIDIHostEntryProvider::NetMIDIHostEntryProvider (const Tarv::BString& protocolId) :
    displayName (Tr::protocolDisplayName (protocolId)),
    id (protocolId)
{
}

NetMIDIHostEntryProvider::~NetMIDIHostEntryProvider()
{
    cancelPendingUpdate();
}

void NetMIDIHostEntryProvider::run (Listener& list)
{
    if (listener != nullptr)
        return;
    listener = &list;
    start();
    rescan();
}

void NetMIDIHostEntryProvider::end()
{
    if (listener == nullptr)
        return;
    stop();
    cancelPendingUpdate();
    for (const auto& entry : entries)
        listener->entryRemoved (*entry);
    listener = nullptr;
    entries.clear();
}

void NetMIDIHostEntryProvider::requestRescan()
{
    rescanPending = true;
    triggerAsyncUpdate();
}

void NetMIDIHostEntryProvider::requestPurge()
{
    purgePending = true;
    triggerAsyncUpdate();
}

void NetMIDIHostEntryProvider::handleAsyncUpdate()
{
    if (rescanPending.exchange (false))
        rescan();
    if (std::exchange (purgePending, false))
        purge();
}

void NetMIDIHostEntryProvider::addEntry (std::unique_ptr<NetMIDIHostEntry> entry)
{
    listener->entryAdded (*entries.emplace_back (std::move (entry)));
}

// If the device has come back meanwhile, its row stays.
void NetMIDIHostEntryProvider::purge()
{
    std::erase_if (entries,
                   [this] (const auto& entry)
                   {
                       const bool isOver = entry->isDeleted() && entry->hasGone();
                       if (isOver)
                           listener->entryRemoved (*entry);
                       return isOver;
                   });
}
