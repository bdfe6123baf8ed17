#include "gui/network/list/NetMIDIProviderDevices.h"

NetMIDIProviderDevices::NetMIDIProviderDevices (const Protocol& protocolToShow) :
    NetMIDIHostEntryProvider (protocolToShow.id),
    protocol (protocolToShow)
{
}

void NetMIDIProviderDevices::start()
{
    for (auto* family : protocol.getFamilies())
        family->addListener (this);
}

void NetMIDIProviderDevices::stop()
{
    for (auto* family : protocol.getFamilies())
        family->removeListener (this);
}

void NetMIDIProviderDevices::rescan()
{
    follow<NetMIDIDeviceEntry> (
        protocol.collectDevices(), [this] (const NetMIDIDeviceEntry::Device& device)
        { return std::make_unique<NetMIDIDeviceEntry> (*this, device, protocol.logoPicture); });
    for (const auto& entry : getEntries())
        if (static_cast<NetMIDIDeviceEntry&> (*entry).takeBeganToWait())
            getListener()->revealEntry (*entry);
}
