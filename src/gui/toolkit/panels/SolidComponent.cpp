#include "gui/toolkit/panels/SolidComponent.h"

#include "gui/toolkit/look/TarvLookAndFeel.h"

SolidComponent::SolidComponent (const juce::String& name) : juce::Component (name)
{
    TarvLookAndFeel::ensureInstalled();
    setOpaque (true);
}

SolidComponent::SolidComponent (juce::Colour background)
{
    TarvLookAndFeel::ensureInstalled();
    setOpaque (background.isOpaque());
    setColour (TarvLookAndFeel::backgroundColourId, background);
}

SolidComponent::~SolidComponent()
{
    cancelPendingUpdate();
    if (deleteChildrenOnDestruction)
        deleteChildren();
}

void SolidComponent::deleteChildren()
{
    deleteAllChildren();
}

void SolidComponent::updateLayout()
{
    if (juce::MessageManager::existsAndIsCurrentThread())
    {
        lastLayoutWidth = 0;
        resized();
    }
    else
        requestLayout();
}

void SolidComponent::requestLayout()
{
    layoutPending = true;
    triggerAsyncUpdate();
}

void SolidComponent::handleAsyncUpdate()
{
    if (layoutPending)
    {
        lastLayoutWidth = 0;
        resized();
    }
}

void SolidComponent::resized()
{
    if (widthDrivenLayout && (layoutRunning || getWidth() == lastLayoutWidth))
        return;

    layoutPending = false; // before the layout, so that requests during the layout aren't lost
    layoutRunning = true;
    layoutContent();
    layoutRunning = false;
    lastLayoutWidth = getWidth();
}

void SolidComponent::paint (juce::Graphics& g)
{
    paintBackground (g, findColour (TarvLookAndFeel::backgroundColourId));
}

void SolidComponent::paintBackground (juce::Graphics& g, juce::Colour colour)
{
    if (! colour.isTransparent())
        g.fillAll (colour);
}
