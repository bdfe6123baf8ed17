#include "app/panel/MidiAlert.h"

#include "engine/MidiStateText.h"
#include "foundation/Alerts.h"

#include <utility>

MidiAlert::MidiAlert()
{
    startTimer (1000);
}

MidiAlert::~MidiAlert()
{
    if (auto* alerts = Tarv::Alerts::getExisting(); isShown && alerts != nullptr)
        alerts->remove (id);
}

void MidiAlert::timerCallback()
{
    // The alert appears only after two equal looks, because a server needs a moment after the start or a
    // restart.
    const auto state = platform::midiState();
    const bool isWanted = std::exchange (last, state) == state && state != platform::MidiState::there;
    if (std::exchange (isShown, isWanted) == isWanted)
        return;

    if (! isWanted)
        return Tarv::Alerts::getInstance()->remove (id);
    Tarv::Alert alert (id);
    alert.title = "No MIDI";
    alert.text = Tr::getTextOf (state);
    Tarv::Alerts::getInstance()->post (alert);
}
