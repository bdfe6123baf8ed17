#include "app/panel/MidiServerAlert.h"

#include "engine/EngineTexts.h"
#include "foundation/Alerts.h"
#include "platform/midi_ports.h"

#include <utility>

MidiServerAlert::MidiServerAlert()
{
    startTimer (1000);
}

MidiServerAlert::~MidiServerAlert()
{
    if (auto* alerts = Tarv::Alerts::getExisting(); isShown && alerts != nullptr)
        alerts->remove (id);
}

void MidiServerAlert::timerCallback()
{
    // At the start, and after a server was restarted, the next look may find it.
    const bool isMissing = ! platform::hasMidiServer();
    const bool isWanted = std::exchange (wasMissing, isMissing) && isMissing;
    if (std::exchange (isShown, isWanted) == isWanted)
        return;

    if (! isWanted)
        return Tarv::Alerts::getInstance()->remove (id);
    Tarv::Alert alert (id);
    alert.title = "No JACK Server";
    alert.text = Tarv::BString (Tr::EngineTexts::noMidiServer) + " To start one you can use QjackCtl.";
    Tarv::Alerts::getInstance()->post (alert);
}
