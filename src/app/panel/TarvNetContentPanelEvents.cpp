#include "app/panel/TarvNetContentPanel.h"
#include "gui/network/NetMIDIHostList.h"

using Tarv::BString;

// They stand above the devices.
void TarvNetContentPanel::onAlertNew (const Tarv::Alert&)
{
    runOnMessageThread (
        [this]
        {
            if (deviceList != nullptr)
                deviceList->revealHeaders();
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
