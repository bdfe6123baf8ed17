#pragma once

#include "transports/netmidi2/M2NetDevice.h"
#include "transports/rtpmidi/RtpMidiDevice.h"

// What the page of a device says about its session. Empty texts are not shown.
namespace SessionTexts
{

// Returns the protocol of the page, then the others over which the peer is present.
Tarv::BString protocols (const Tarv::BString& shownProtocol, const Tr::PeerKey& peer);

Tarv::BString latency (const Tr::M2NetDevice::SessionInfo& session);
Tarv::BString latency (const Tr::RtpMidiDevice::SessionInfo& session);
Tarv::BString lostPackets (const Tr::M2NetDevice::SessionInfo& session);
Tarv::BString lostPackets (const Tr::RtpMidiDevice::SessionInfo& session);

// Returns the text above the form for a password. `failures` tells what was wrong with the last answer, as
// flags of M2Net::Failure.
Tarv::BString askForCredentials (int failures, int attempts);

} // namespace SessionTexts
