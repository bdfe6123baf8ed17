#include "gui/network/details/RtpMidiDeviceDetails.h"

#include "gui/network/details/SessionTexts.h"
#include "transports/rtpmidi/RtpMidiFactoryBase.h"

RtpMidiDeviceDetails::~RtpMidiDeviceDetails()
{
    follow (nullptr);
}

static auto& listenersOf (const Tr::NetMIDIDeviceBase& device)
{
    return static_cast<Tr::RtpMidiFactoryBase*> (device.factory)->sessionListeners;
}

void RtpMidiDeviceDetails::deviceReplaced (Tr::NetMIDIDeviceBase* old)
{
    if (old != nullptr)
        listenersOf (*old).remove (this);
    if (device != nullptr)
        listenersOf (*device).add (this);
}

void RtpMidiDeviceDetails::updateInfo()
{
    NetMIDIDeviceDetails::updateInfo();
    if (device == nullptr)
        return showSession ({}, {});
    const auto info = static_cast<Tr::RtpMidiDevice&> (*device).getSessionInfo();
    showSession (SessionTexts::latency (info), SessionTexts::lostPackets (info));
}
