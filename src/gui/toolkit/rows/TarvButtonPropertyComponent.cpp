#include "gui/toolkit/rows/TarvButtonPropertyComponent.h"

#include "gui/toolkit/look/TarvLookAndFeel.h"

TarvButtonPropertyComponent::TarvButtonPropertyComponent (int height, int id, const juce::String& name,
                                                          Listener* rowListener) :
    TarvPropertyComponentBase (height, id, name),
    clickListener (rowListener),
    clicks (*this,
            [this]
            {
                clicked();
                if (clickListener != nullptr)
                    clickListener->buttonPropertyClicked (this);
            })
{
    clicks.onLook = [this] { repaint(); };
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
    clicks.setActive (isClickable());
    juce::Component::updateMouseCursor();
}

void TarvButtonPropertyComponent::beginAtLeftEdge()
{
    labelIndent = 0;
    clicks.setRingOutside (TarvLookAndFeel::ringMargin);
}

void TarvButtonPropertyComponent::enablementChanged()
{
    updateMouseCursor();
    TarvPropertyComponentBase::enablementChanged();
}

void TarvButtonPropertyComponent::paintRowBackground (juce::Graphics& g, int width, int height)
{
    auto colour = findColour (backgroundColourId);
    if (clicks.isOver())
        colour = colour.contrasting (0.1f);
    if (clicks.isDown())
        colour = colour.contrasting (0.1f);
    g.setColour (colour);
    g.fillRect (0, 0, width, height - 1);
}
