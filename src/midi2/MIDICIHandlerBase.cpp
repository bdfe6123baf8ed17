#include "midi2/MIDICIHandlerBase.h"

#include "midi2/MIDI2Device.h"

namespace Tr
{

void MIDICIHandlerBase::updateCategory()
{
    if (categoryMode == manual)
        return;
    const bool isOn = isEnabled() && (categoryMode == whenStarted || hasData());
    auto identity = device.info.getIdentity();
    const auto others = identity.category & ~category();
    identity.category = static_cast<uint8_t> (isOn ? others | category() : others);
    device.info.setIdentity (identity);
}

} // namespace Tr
