#include "app/panel/TarvNetContentPanel.h"
#include "gui/network/HiddenDevices.h"

using Tarv::BString;

// What the user doesn't want to see comes and goes unnoticed.
bool TarvNetContentPanel::shouldNotifyAvailability (const BString& peer, bool isAvailable, bool isTarvBox,
                                                    const BString& protocolId) const
{
    return BContentPanel::shouldNotifyAvailability (peer, isAvailable, isTarvBox, protocolId)
           && ! HiddenDevices::contains (HiddenDevices::makeKey (protocolId, peer));
}

// They stand above the devices.
void TarvNetContentPanel::onAlertNew (const Tarv::Alert&)
{
    runOnMessageThread (
        [this]
        {
            if (deviceListScroller != nullptr)
                deviceListScroller->updateContentBounds (true);
        });
}

void TarvNetContentPanel::onAlertAction (const BString& id, const BString& action)
{
    BContentPanel::onAlertAction (id, action);
    if (action == "DoNotShowAgain")
        Tarv::Alerts::getInstance()->dismiss (id, Tarv::Alert::Permanent);
}

// Messages were lost on the way. A later report replaces the one before.
void TarvNetContentPanel::sessionReport (Tr::RtpMidiDevice& device, const BString& text)
{
    Tarv::Alert alert (devicePromptId ("rtpmidi", device.getVisibleName()) + ".packetloss");
    alert.title = "MIDI Packet Loss";
    alert.text = text;
    Tarv::Alerts::getInstance()->post (alert);
}
