#include "engine/MidiStateText.h"

#include "platform/system.h"

namespace Tr
{

using platform::MidiState;
using Tarv::BString;

BString getTextOf (MidiState state)
{
    if (state == MidiState::there)
        return {};
    const auto text =
        state == MidiState::noRight
            ? "You may not use MIDI devices. Type, and restart the computer: sudo adduser "
                  + BString (platform::loginName()) + " audio"
            : BString ("This computer has no MIDI: its kernel lacks ALSA's sequencer. Type: sudo "
                       "modprobe snd-seq");
    return text + "\nOther computers and serial ports work.";
}

} // namespace Tr
