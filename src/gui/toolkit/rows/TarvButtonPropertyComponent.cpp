#include "gui/toolkit/rows/TarvButtonPropertyComponent.h"

#include "gui/toolkit/widgets/ToolkitButton.h"

#include <utility>

TarvButtonPropertyComponent::TarvButtonPropertyComponent (int height, int id, const juce::String& name,
                                                          Listener* rowListener) :
    TarvPropertyComponentBase (height, id, name),
    clickListener (rowListener)
{
    updateMouseCursor();
}

void TarvButtonPropertyComponent::setListener (Listener* newListener)
{
    clickListener = newListener;
    updateMouseCursor();
    listenerChanged();
}

void TarvButtonPropertyComponent::updateMouseCursor()
{
    showPointingHand (*this, isClickable());
    juce::Component::updateMouseCursor();
}

void TarvButtonPropertyComponent::mouseEnter (const juce::MouseEvent&)
{
    if (! isClickable())
        return;
    hovered = true;
    repaint();
}

void TarvButtonPropertyComponent::mouseExit (const juce::MouseEvent&)
{
    hovered = false;
    repaint();
}

void TarvButtonPropertyComponent::mouseDown (const juce::MouseEvent&)
{
    pressed = isClickable();
    repaint();
}

void TarvButtonPropertyComponent::mouseUp (const juce::MouseEvent& event)
{
    if (std::exchange (pressed, false))
        repaint();
    if (! isEnabled() || event.mouseWasDraggedSinceMouseDown() || event.getNumberOfClicks() > 1)
        return;
    clicked();
    if (clickListener != nullptr)
        clickListener->buttonPropertyClicked (this);
}

void TarvButtonPropertyComponent::enablementChanged()
{
    updateMouseCursor();
    TarvPropertyComponentBase::enablementChanged();
}

void TarvButtonPropertyComponent::paintRowBackground (juce::Graphics& g, int width, int height)
{
    auto colour = findColour (backgroundColourId);
    if (hovered)
        colour = colour.contrasting (0.1f);
    if (pressed)
        colour = colour.contrasting (0.1f);
    g.setColour (colour);
    g.fillRect (0, 0, width, height - 1);
}
