#pragma once

#include "transports/rtpmidi/RtpMidiDevice.h"

#include <cstdint>
#include <vector>

namespace Tr
{

// The status of RTP-MIDI on this computer, for other programs: a JSON object whose form they may rely on. Not
// used yet.
struct RtpMidiStatus
{
    struct Session
    {
        Tarv::BString name, address, disconnectMessage, hostName, discoveryName;
        const char* type = "client"; // or "manual" or "host"
        bool isWanted = false;
        RtpMidiDevice::SessionInfo info;
    };

    int64_t changeTime = 0; // in ms
    bool isEnabled = false, isDiscovering = false, isDiscoverable = false;
    std::vector<Session> sessions;
};

RtpMidiStatus::Session describeRtpMidiSession (const RtpMidiDevice&);
Tarv::BString makeRtpMidiStatusText (const RtpMidiStatus&);

} // namespace Tr
