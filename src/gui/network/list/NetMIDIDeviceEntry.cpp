#include "gui/network/list/NetMIDIDeviceEntry.h"

#include "gui/network/list/NetMIDIProviderDevices.h"
#include "gui/network/list/PeerRowState.h"
#include "gui/network/list/RowWidgets.h"
#include "netmidi/peers/NetworkProtocol.h"

// Returns the name that the device's ports have. A device that is connected to a single port of this computer
// has no ports of its own.
static Tarv::BString titleOf (const Tr::NetMIDIDeviceBase& device)
{
    return device.attachedToLocalPort ? device.getLocalDisplayName()
                                      : withNewName (device.getVisibleName(), device.getPeerKey());
}

NetMIDIDeviceEntry::NetMIDIDeviceEntry (NetMIDIHostEntryProvider& source, const Device& shownDevice,
                                        const juce::String& picture) :
    ConnectionRow (source, picture),
    device (shownDevice)
{
    read();
}

std::unique_ptr<ScrollableSubWindowContentPanel> NetMIDIDeviceEntry::createDetailsPanel()
{
    return static_cast<NetMIDIProviderDevices&> (getProvider()).makePage (*this);
}

bool NetMIDIDeviceEntry::supportsIncomingConnections() const
{
    return getProvider().id != Tr::NetworkProtocol::mixers;
}

bool NetMIDIDeviceEntry::shows (const Device& other) const
{
    return other == device || (peer && other->getPeerKey() == peer && titleOf (*other) == title);
}

void NetMIDIDeviceEntry::refresh (const Device& shownDevice)
{
    device = shownDevice;
    read();
    notifyEntryChanged();
}

void NetMIDIDeviceEntry::read()
{
    facts = DeviceFacts (*device);
    title = titleOf (*device);
    peer = device->getPeerKey();
    name = device->getVisibleName();
    persistentId = device->getPersistentId();
    show (toSingleLine (title), lookOf (facts), facts.isPresent && device->hasWebPage());
}

void NetMIDIDeviceEntry::setUnavailable()
{
    facts = {};
    show (toSingleLine (title), lookOf (facts), false);
}

void NetMIDIDeviceEntry::connectClicked()
{
    if (device->isAwaitingAcceptance())
        device->connect();
    else
        device->connectByUser();
}

void NetMIDIDeviceEntry::removeClicked()
{
    device->markDeleted();
}

// The peer may have ended the connection just before the user's click.
void NetMIDIDeviceEntry::disconnectClicked()
{
    if (const DeviceFacts now (*device); now.isInSession() || now.isWanted)
        device->endByUser();
    if (device->isRemovable() && ! device->manual && ! device->isWanted())
        device->markDeleted();
    getProvider().requestRescan();
}
