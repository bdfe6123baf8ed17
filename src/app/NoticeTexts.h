#pragma once

#include "foundation/BString.h"
#include "qtmnp/hub/DisconnectReasons.h"

#include <cstdint>

// What the user is told of connections and devices. Empty when an event deserves no notice: he caused it
// himself, or another one tells of it.
namespace NoticeTexts
{

Tarv::BString connected (const Tarv::BString& peer);

// Of the own protocol: the end of a session, and of an attempt that never came so far.
Tarv::BString disconnected (const Tarv::BString& peer, Tr::ConnectionKind kind, Tr::DisconnectCode code,
                            const Tarv::BString& reason);
Tarv::BString canceled (const Tarv::BString& peer, Tr::ConnectionKind kind, bool closedLocally,
                        Tr::DisconnectCode code, const Tarv::BString& reason);

// Of other protocols, whose reasons are those of NetMIDIDeviceBase.
Tarv::BString deviceDisconnected (const Tarv::BString& peer, bool byPeer, uint32_t reason,
                                  const Tarv::BString& message);

Tarv::BString availability (const Tarv::BString& peer, bool isAvailable, bool isTarvBox,
                            const Tarv::BString& protocolId);

} // namespace NoticeTexts
