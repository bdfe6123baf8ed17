#pragma once

#include "gui/network/details/EnterPasswordPanel.h"
#include "gui/network/details/NetMIDIDeviceDetails.h"
#include "gui/toolkit/widgets/Clicks.h"
#include "transports/netmidi2/M2NetDevice.h"

// The page of a Network MIDI 2.0 device. A click on the latency starts or stops its measurement. The
// measurement also stops when the page closes. If the device asks for a password, a form appears. After a
// wrong password, the form appears again.
class M2NetDeviceDetails : public NetMIDIDeviceDetails,
                           private EnterPasswordPanel::Listener,
                           private Tr::M2NetDevice::Listener
{
public:
    explicit M2NetDeviceDetails (NetMIDIDeviceEntry& shownEntry);
    ~M2NetDeviceDetails() override;

    void subWindowSettled() override;
    void paintOverChildren (juce::Graphics& g) override;

private:
    void updateInfo() override;
    void deviceReplaced (Tr::NetMIDIDeviceBase* old) override;
    Tr::M2NetDevice& getSession() const;
    void toggleMeasuring();

    void updateForm (const Tr::M2NetDevice::SessionInfo& info);
    void fillInStored();
    void okClicked (EnterPasswordPanel&) override;
    void cancelClicked (EnterPasswordPanel&) override;

    void pingInfoChanged (Tr::M2NetDevice&) override { requestRefresh(); }

    void packetLoss (Tr::M2NetDevice&, bool) override { requestRefresh(); }

    Clicks latencyClicks{ *latencyLabel, [this] { toggleMeasuring(); } };
    EnterPasswordPanel form{ *this, EnterPasswordPanel::passwordOnly };
};
