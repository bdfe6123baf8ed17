#pragma once

#include <cstdint>

// The four-character codes of port families and devices. They are stored in settings and never change. The
// first four have their first character in the lowest byte, the others in the highest.
namespace Tr::TypeCode
{

constexpr int32_t MIDI = 0x4944494D; // the computer's MIDI devices
constexpr int32_t ZMID = 0x44494D5A; // virtual ports
constexpr int32_t IntM = 0x4D746E49; // internal loop-back ports
constexpr int32_t SerP = 0x50726553; // serial ports, and the MIDI ports on them

constexpr int32_t NCTQ = 0x4E435451; // devices of this program's own network protocol
constexpr int32_t SPDM = 0x5350444D; // Direct MIDI sub-ports
constexpr int32_t SUBP = 0x53554250; // kind of the descriptors of sub-ports
constexpr int32_t AHNM = 0x41484E4D; // mixers with MIDI over TCP
constexpr int32_t M2NC = 0x4D324E43; // Network MIDI 2.0, connections that this computer made
constexpr int32_t M2NH = 0x4D324E48; // Network MIDI 2.0, connections that peers made
constexpr int32_t RMDC = 0x524D4443; // RTP-MIDI, sessions that this computer joined
constexpr int32_t RMDH = 0x524D4448; // RTP-MIDI, sessions that peers joined

// Whether the ports of this family belong to peers.
constexpr bool isOfPeers (int32_t code)
{
    return code != MIDI && code != ZMID && code != IntM && code != SerP;
}

} // namespace Tr::TypeCode
