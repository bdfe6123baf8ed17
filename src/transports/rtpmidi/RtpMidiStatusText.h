#pragma once

#include "transports/rtpmidi/RtpMidiDevice.h"

#include <cstdint>
#include <vector>

namespace Tr
{

// What other programs learn about RTP-MIDI on this computer: an object in JSON, in a form of its own that
// they may rely on. Nothing calls this yet.
struct RtpMidiStatus
{
    struct Session
    {
        Tarv::BString name, address, disconnectMessage, hostName, discoveryName;
        const char* type = "client"; // or "manual" or "host"
        bool isWanted = false;
        RtpMidiDevice::SessionInfo info;
    };

    int64_t changeTime = 0;
    bool isEnabled = false, isDiscovering = false, isDiscoverable = false;
    std::vector<Session> sessions;
};

RtpMidiStatus::Session describeRtpMidiSession (const RtpMidiDevice&);
Tarv::BString makeRtpMidiStatusText (const RtpMidiStatus&);

} // namespace Tr
