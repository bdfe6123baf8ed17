#include "gui/toolkit/rows/SubPanelPropertyComponent.h"

#include "gui/toolkit/widgets/TarvButton.h"

SubPanelPropertyComponent::SubPanelPropertyComponent (const juce::String& name, Listener* rowListener,
                                                      int id) :
    TarvImageButtonPropertyComponent (name, "details_icon_light.svg", 16.0f, rowListener, id)
{
    image.setPlacement (juce::RectanglePlacement::centred | juce::RectanglePlacement::onlyReduceInSize);
    image.setVisible (rowListener != nullptr);
}

void SubPanelPropertyComponent::listenerChanged()
{
    image.setVisible (hasListener());
    resized();
}

void SubPanelPropertyComponent::setExtraButton (const juce::String& text,
                                                juce::Button::Listener* buttonListener,
                                                const juce::String& componentId)
{
    auto button = std::make_unique<TarvButton> (text);
    if (buttonListener != nullptr)
        button->addListener (buttonListener);
    button->setSize (button->getBestWidthForHeight (30), 30);
    button->setComponentID (componentId);
    setExtraComponent (std::move (button));
}

void SubPanelPropertyComponent::setExtraComponent (std::unique_ptr<juce::Component> component)
{
    extraComponent = std::move (component);
    if (extraComponent != nullptr)
        addAndMakeVisible (*extraComponent);
    resized();
}

void SubPanelPropertyComponent::removeExtraButton()
{
    setExtraComponent (nullptr);
}

void SubPanelPropertyComponent::resized()
{
    reservedRight = 0;
    if (extraComponent != nullptr && extraComponent->isVisible())
    {
        const int right = getWidth() - (editorFirst ? 0 : getEditorWidth());
        extraComponent->setTopLeftPosition (right - extraComponent->getWidth(),
                                            (getHeight() - extraComponent->getHeight()) / 2);
        reservedRight = extraComponent->getWidth() + 5;
    }
    TarvImageButtonPropertyComponent::resized();
}
