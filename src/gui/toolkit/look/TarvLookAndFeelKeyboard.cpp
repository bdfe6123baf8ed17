#include "gui/toolkit/look/Drawing.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"

#include <algorithm>

void TarvLookAndFeel::drawKeyboardRing (juce::Graphics& g, const juce::Component& component)
{
    drawKeyboardRing (g, component, component.getLocalBounds());
}

// A button can have any colour, so a second line separates the ring from it.
void TarvLookAndFeel::drawKeyboardRing (juce::Graphics& g, const juce::Component& component,
                                        juce::Rectangle<int> part)
{
    constexpr float corner = 8;
    const PixelGrid grid (g, component);
    const auto area = part.toFloat();
    const float thickness = grid.alignThickness (2);
    g.setColour (component.findColour (juce::Label::textColourId));
    grid.drawRoundedOutline (area, corner, thickness);
    if (dynamic_cast<const juce::Button*> (&component) == nullptr)
        return;
    g.setColour (getWindowBackground());
    grid.drawRoundedOutline (area.reduced (thickness), corner - thickness, 1);
}

// JUCE's own outline would become a child of the page, which deletes its children.
std::unique_ptr<juce::FocusOutline> TarvLookAndFeel::createFocusOutlineForComponent (juce::Component&)
{
    return nullptr;
}

static void scrollIntoView (const juce::Component& component)
{
    for (auto* view = component.findParentComponentOfClass<juce::Viewport>(); view != nullptr;
         view = view->findParentComponentOfClass<juce::Viewport>())
    {
        const auto* content = view->getViewedComponent();
        if (content == nullptr || ! content->isParentOf (&component))
            continue;
        constexpr int room = 5;
        const auto area = content->getLocalArea (&component, component.getLocalBounds()).expanded (0, room);
        const auto shown = view->getViewArea();
        const int y = std::min (std::max (shown.getY(), area.getBottom() - shown.getHeight()), area.getY());
        view->setViewPosition (shown.getX(), std::max (0, y));
    }
}

// Also repaints the margin beside the component, because the ring may use it.
static void repaintWithRing (juce::Component& component)
{
    component.repaint();
    if (auto* parent = component.getParentComponent())
        parent->repaint (component.getBounds().expanded (TarvLookAndFeel::ringMargin, 0));
}

void TarvLookAndFeel::globalFocusChanged (juce::Component* focused)
{
    if (ringed != nullptr)
        repaintWithRing (*ringed);
    ringed = focused;
    if (focused == nullptr)
        return;
    repaintWithRing (*focused);
    const auto* field = dynamic_cast<const juce::TextEditor*> (focused);
    if (focused->hasFocusOutline() || (field != nullptr && ! field->isReadOnly()))
        scrollIntoView (*focused);
}

void TarvLookAndFeel::drawComboBox (juce::Graphics& g, int width, int height, bool down, int buttonX,
                                    int buttonY, int buttonWidth, int buttonHeight, juce::ComboBox& box)
{
    LookAndFeel_V4::drawComboBox (g, width, height, down, buttonX, buttonY, buttonWidth, buttonHeight, box);
    if (box.hasKeyboardFocus (false))
        drawKeyboardRing (g, box);
}
