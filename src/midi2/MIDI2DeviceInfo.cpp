#include "midi2/MIDI2DeviceInfo.h"

#include <utility>

namespace Tr
{

MIDI2DeviceInfo::MIDI2DeviceInfo (bool isOfThisSystem) : isOwn (isOfThisSystem)
{
    properties.isRemote = ! isOwn;
    profiles.isOwn = isOwn;
}

MIDI2DeviceInfo::~MIDI2DeviceInfo()
{
    listeners.callNewestFirst ([this] (Listener& listener) { listener.infoDestroyed (*this); });
}

void MIDI2DeviceInfo::setMUID (int next)
{
    profiles.muid = next;
    if (std::exchange (muid, next) != next)
        listeners.callNewestFirst ([this] (Listener& listener) { listener.muidChanged (*this); });
}

void MIDI2DeviceInfo::setIdentity (const CIIdentity& next)
{
    if (identity == next)
        return;
    identity = next;
    if (isOwn)
    {
        identity.manufacturer &= 0x7F7F7F;
        identity.family &= 0x7F7F;
        identity.model &= 0x7F7F;
        identity.version &= 0x7F7F7F7F;
        if (! std::exchange (isWriting, true))
        {
            properties.writeIdentity (identity);
            isWriting = false;
        }
    }
    listeners.callNewestFirst ([this] (Listener& listener) { listener.identityChanged (*this); });
}

} // namespace Tr
