#pragma once

#include "gui/toolkit/rows/TarvImageButtonPropertyComponent.h"

#include <memory>

// A row that opens another page. One more component can be placed before its arrow.
class SubPanelPropertyComponent : public TarvImageButtonPropertyComponent
{
public:
    SubPanelPropertyComponent (const juce::String& name, Listener* rowListener, int id);

    // `componentId` lets a listener distinguish the buttons of several rows.
    void setExtraButton (const juce::String& text, juce::Button::Listener* buttonListener,
                         const juce::String& componentId);
    void setExtraComponent (std::unique_ptr<juce::Component> component);
    void removeExtraButton();

    juce::Component* getExtraComponent() const { return extraComponent.get(); }

    void resized() override;

protected:
    void listenerChanged() override;

private:
    std::unique_ptr<juce::Component> extraComponent;
};
