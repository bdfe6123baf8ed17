#pragma once

#include "gui/network/list/RowWidgets.h"
#include "gui/toolkit/panels/ComponentWithNewOrDeletedAnimations.h"
#include "gui/toolkit/panels/LayoutLine.h"
#include "gui/toolkit/widgets/ToggleButtonOnOffSlider.h"
#include "transports/netmidi2/M2NetDirectHostProvider.h"

class DirectHostPanel;

// A row of the page "Network MIDI 2.0 Direct Ports".
class DirectHostProviderGUIEntry : public ComponentWithNewOrDeletedAnimations
{
public:
    using Port = Tr::M2NetDirectHostProvider::Port;

    DirectHostProviderGUIEntry (DirectHostPanel& page, const Port& shownPort);

    bool shows (const Port& other) const { return other.input == port.input && other.output == port.output; }

    void refresh (const Port& newPort);

    // Sorts by name, then by the names of the input and of the output.
    static bool isBefore (const Port& a, const Port& b);

    const Port& getPort() const { return port; }

private:
    void layoutContent() override;
    void rowDeleteFinished() override;

    DirectHostPanel& owner;
    Port port;
    const std::unique_ptr<TarvLabel> nameLabel = createStyledLabel (16, juce::Font::bold),
                                     statusLabel = createStyledLabel (12, juce::Font::plain);
    ToggleButtonOnOffSlider exposeSwitch;
    LayoutLine line;
};
