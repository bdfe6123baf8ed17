#include "gui/network/details/AHMIDIDeviceDetails.h"

#include "netmidi/devices/NetMIDIFactoryBase.h"

AHMIDIDeviceDetails::AHMIDIDeviceDetails (NetMIDIDeviceEntry& shownEntry) : NetMIDIDeviceDetails (shownEntry)
{
    renameButton.setStyle ({ .drawOutline = true, .noFill = true });
    renameButton.setSize (renameButton.getBestWidthForHeight (30), 30);
    renameButton.setMaximumWidth (renameButton.getWidth());
    renameButton.onClick = [this] { openForm(); };
    form.setUsernameCaption ("New name:");
    insertPart (form, protocolLabel);
    insertPart (renameButton, protocolLabel);
    form.setVisible (false);
}

void AHMIDIDeviceDetails::updateInfo()
{
    NetMIDIDeviceDetails::updateInfo();
    if (device == nullptr)
        form.setVisible (false);
    renameButton.setVisible (device != nullptr && ! form.isVisible());
}

// The mixer may have disappeared just before the user's click.
void AHMIDIDeviceDetails::openForm()
{
    if (device == nullptr)
        return;
    form.setMessage (juce::String ("Type a new name for this device.")
                     + (device->manual ? "" : "\nFrom then on, it is found only at its present IP address."));
    form.setUsername (device->getVisibleName());
    form.setVisible (true);
    refresh();
    form.focusField();
}

void AHMIDIDeviceDetails::closeForm()
{
    form.setVisible (false);
    refresh();
}

void AHMIDIDeviceDetails::okClicked (EnterPasswordPanel&)
{
    const auto name = form.getUsername();
    if (device != nullptr && ! name.isEmpty() && name != device->getVisibleName())
    {
        const auto addresses = device->getRemote().addresses;
        device->factory->addManualDevice (addresses.isEmpty() ? Tarv::BNetAddress() : addresses[0], name, {});
    }
    closeForm();
}
