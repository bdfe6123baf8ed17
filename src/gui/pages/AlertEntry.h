#pragma once

#include "foundation/Alerts.h"
#include "gui/pages/AlertLayout.h"
#include "gui/toolkit/panels/SolidComponent.h"
#include "gui/toolkit/pictures/BImageButton.h"
#include "gui/toolkit/widgets/MultilineLabel.h"
#include "gui/toolkit/widgets/TarvButton.h"
#include "gui/toolkit/widgets/TarvLabel.h"

#include <array>

// The box of one alert. It sets its own height. A click only changes Tarv::Alerts, which tells its listeners.
// They then update the boxes.
class AlertEntry : public SolidComponent, private juce::Button::Listener
{
public:
    explicit AlertEntry (const Tarv::Alert& shownAlert);
    ~AlertEntry() override;

    const Tarv::Alert& getAlert() const { return alert; }

    void setNeighbours (AlertLayout::Neighbours newNeighbours);

    void lookAndFeelChanged() override;

private:
    void layoutContent() override;
    void paintBackground (juce::Graphics& g, juce::Colour colour) override;
    void buttonClicked (juce::Button* button) override;
    void applyColours();

    const Tarv::Alert alert;
    AlertLayout::Neighbours neighbours;
    AlertLayout::Area frame;

    // All are children of this component. The title and the buttons may be null.
    TarvLabel* title = nullptr;
    MultilineLabel* text = nullptr;
    BImageButton* closeButton = nullptr;
    std::array<TarvButton*, 3> buttons{};
};
