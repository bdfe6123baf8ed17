#pragma once

#include "gui/network/NetMIDIDeviceDetails.h"
#include "transports/rtpmidi/RtpMidiDevice.h"

// The page of a device of RTP-MIDI. It tells how long messages take: such sessions measure that by
// themselves.
class RtpMidiDeviceDetails : public NetMIDIDeviceDetails, private Tr::RtpMidiDevice::Listener
{
public:
    using NetMIDIDeviceDetails::NetMIDIDeviceDetails;
    ~RtpMidiDeviceDetails() override;

private:
    void updateInfo() override;
    void deviceReplaced (Tr::NetMIDIDeviceBase* old) override;

    void syncChanged (Tr::RtpMidiDevice&) override { requestRefresh(); }

    void packetLoss (Tr::RtpMidiDevice&) override { requestRefresh(); }
};
