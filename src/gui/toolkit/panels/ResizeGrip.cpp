#include "gui/toolkit/panels/ResizeGrip.h"

#include "foundation/ApplicationSettings.h"

#include <algorithm>

ResizeGrip::ResizeGrip (juce::Component& section, const Options& gripOptions) :
    TarvComponentWithSeparator (middle),
    target (&section)
{
    setOptions (gripOptions);
    expandedSize = getTargetSize();
}

void ResizeGrip::setOptions (const Options& newOptions)
{
    options = newOptions;
    collapsed = options.collapsible && getTargetSize() == options.collapsedSize;
    setMouseCursor (changesWidth() ? juce::MouseCursor::LeftRightResizeCursor
                                   : juce::MouseCursor::BottomEdgeResizeCursor);
    repaint();
}

bool ResizeGrip::changesWidth() const
{
    return options.orientation == widthFromRight || options.orientation == widthFromLeft;
}

int ResizeGrip::getTargetSize() const
{
    return target == nullptr ? 0 : changesWidth() ? target->getWidth() : target->getHeight();
}

int ResizeGrip::getWantedSize() const
{
    return dragging    ? getTargetSize()
           : collapsed ? options.collapsedSize
                       : std::max (options.minSize, expandedSize);
}

void ResizeGrip::setTargetSize (int size)
{
    if (target == nullptr)
        return;

    auto bounds = target->getBounds();
    switch (options.orientation)
    {
        case widthFromRight:
            bounds.setLeft (bounds.getRight() - size);
            break;
        case widthFromLeft:
            bounds.setWidth (size);
            break;
        case heightFromBottom:
            bounds.setTop (bounds.getBottom() - size);
            break;
        case heightFromTop:
            bounds.setHeight (size);
            break;
    }
    target->setBounds (bounds);
}

void ResizeGrip::collapse()
{
    if (! options.collapsible || collapsed)
        return;
    setTargetSize (options.collapsedSize);
    collapsed = true;
    saveState();
    repaint();
}

void ResizeGrip::expand()
{
    expandedSize = std::max (expandedSize, options.minSize);
    setTargetSize (expandedSize);
    collapsed = false;
    saveState();
    repaint();
}

void ResizeGrip::loadState()
{
    if (options.settingsSection.isEmpty())
        return;

    if (! first)
        first = { std::max (options.minSize, getTargetSize()), options.collapsible && collapsed };
    auto* section = Tarv::ApplicationSettings::getInstance()->getSection (options.settingsSection);
    expandedSize = section->getInt (options.keyPrefix + "Size", first->size);
    const bool hidden = section->getBool (options.keyPrefix + "Hidden", first->isCollapsed);
    if (options.collapsible && hidden)
        collapse();
    else
        expand();
}

void ResizeGrip::saveState()
{
    auto* settings = Tarv::ApplicationSettings::getExisting();
    if (settings == nullptr || options.settingsSection.isEmpty())
        return;

    auto* section = settings->getSection (options.settingsSection);
    section->setInt (options.keyPrefix + "Size", collapsed ? expandedSize : getTargetSize());
    if (options.collapsible)
        section->setBool (options.keyPrefix + "Hidden", collapsed);
}

void ResizeGrip::mouseEnter (const juce::MouseEvent& event)
{
    hovered = ! event.mods.isLeftButtonDown();
    repaint();
}

void ResizeGrip::mouseExit (const juce::MouseEvent&)
{
    hovered = false;
    repaint();
}

void ResizeGrip::mouseDown (const juce::MouseEvent& event)
{
    if (! event.mods.isLeftButtonDown() || target == nullptr)
        return;
    dragStartSize = getTargetSize();
    dragging = true;
    repaint();
}

void ResizeGrip::mouseDrag (const juce::MouseEvent& event)
{
    if (! dragging)
        return;

    // Uses positions on the screen, because the grip moves with the section.
    const auto offset = event.getScreenPosition() - event.getMouseDownScreenPosition();
    const int moved = changesWidth() ? offset.x : offset.y;
    const bool growsBackwards =
        options.orientation == widthFromRight || options.orientation == heightFromBottom;
    const int size = dragStartSize + (growsBackwards ? -moved : moved);

    if (options.collapsible && (size < options.collapsedSize + 3 || size < options.minSize / 2))
        setTargetSize (options.collapsedSize);
    else
        setTargetSize (std::clamp (size, options.minSize, options.maxSize));
}

void ResizeGrip::mouseUp (const juce::MouseEvent& event)
{
    if (! dragging)
        return;
    mouseDrag (event);
    dragging = false;

    const bool endsCollapsed = options.collapsible && getTargetSize() == options.collapsedSize;
    if (endsCollapsed && collapsed) // the user has clicked the grip
    {
        expand();
        return;
    }
    expandedSize = endsCollapsed ? dragStartSize : getTargetSize();
    collapsed = endsCollapsed;
    saveState();
    repaint();
}

void ResizeGrip::paint (juce::Graphics& g)
{
    if (! hovered && ! dragging && options.showLine)
        TarvComponentWithSeparator::paint (g);
    else
        SolidComponent::paint (g);

    if (hovered || dragging)
        drawSeparator (
            g, findColour (dragging ? juce::TextButton::buttonOnColourId : juce::TextButton::buttonColourId),
            3.5f, 3.0f);
}
