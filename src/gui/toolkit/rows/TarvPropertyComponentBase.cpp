#include "gui/toolkit/rows/TarvPropertyComponentBase.h"

#include "gui/toolkit/look/Drawing.h"
#include "gui/toolkit/look/Fonts.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"
#include "gui/toolkit/panels/SolidComponent.h"
#include "gui/toolkit/widgets/Clicks.h"

#include <algorithm>
#include <utility>

static const juce::Colour separatorGrey (0xff808080);

TarvPropertyComponentBase::TarvPropertyComponentBase (int height, int id, const juce::String& name) :
    juce::PropertyComponent (name.isEmpty() ? "dummy" : name, height), // JUCE requires a name
    rowId (id)
{
    TarvLookAndFeel::ensureInstalled();
    setName (name);
    setComponentID (juce::String (id));
}

void TarvPropertyComponentBase::setValueText (const juce::String& text)
{
    valueText = text;
    repaint();
}

void setNameAndRepaint (juce::Component& row, const juce::String& name)
{
    row.setName (name);
    row.repaint();
}

int TarvPropertyComponentBase::getIndent() const
{
    return labelIndent < 0 ? std::min (10, getWidth() / 10) : labelIndent;
}

int TarvPropertyComponentBase::getEditorWidth() const
{
    const auto* editor = getChildComponent (0);
    return editor != nullptr && editor->isVisible() ? editor->getWidth() : 0;
}

void TarvPropertyComponentBase::resized()
{
    if (auto* editor = getChildComponent (0))
        editor->setBounds (editorFirst ? getIndent() : getWidth() - getEditorWidth(), 0, editor->getWidth(),
                           getHeight() - 1);
}

void TarvPropertyComponentBase::visibilityChanged()
{
    const int height = getPreferredHeight();
    if (isVisible())
        setPreferredHeight (savedHeight > 0 ? std::exchange (savedHeight, 0) : height);
    else if (height > 0)
    {
        savedHeight = height;
        setPreferredHeight (0);
    }
    if (getPreferredHeight() == height)
        return;

    if (auto* panel = findParentComponentOfClass<juce::PropertyPanel>())
    {
        panel->resized();
        panel->repaint();
    }
    else if (auto* page = findParentComponentOfClass<SolidComponent>())
        page->requestLayout();
}

void TarvPropertyComponentBase::enablementChanged()
{
    for (auto* child : getChildren())
        child->setEnabled (isEnabled());
    repaint();
}

// The event goes on to the panel, which scrolls.
void TarvPropertyComponentBase::mouseWheelMove (const juce::MouseEvent& event,
                                                const juce::MouseWheelDetails& wheel)
{
    Clicks::userMoves();
    juce::PropertyComponent::mouseWheelMove (event, wheel);
}

void TarvPropertyComponentBase::paint (juce::Graphics& g)
{
    paintRowBackground (g, getWidth(), getHeight());

    const int line = separatorStyle == thinSeparator ? 1 : separatorStyle == thickSeparator ? 2 : 0;
    g.setColour (separatorGrey.withAlpha (static_cast<juce::uint8> (line == 1 ? 0x80 : 0xcc)));
    PixelGrid (g, *this).fillLine ({ 0, getHeight() - line, getWidth(), line });

    paintRowLabel (g, getWidth(), getHeight() - line);
}

void TarvPropertyComponentBase::paintRowBackground (juce::Graphics& g, int width, int height)
{
    getLookAndFeel().drawPropertyComponentBackground (g, width, height, *this);
}

void TarvPropertyComponentBase::paintRowLabel (juce::Graphics& g, int width, int height)
{
    const int editor = getEditorWidth(), indent = getIndent();
    const int x = editorFirst ? indent + editor + 5 : indent;
    const int available = width - reservedRight - editor - indent - (editorFirst ? 5 : 0);
    if (available > 0)
        paintNameAndValue (g, { x, 0, available, getHeight() - 1 }, height);
}

// Font sizes are computed with integers first, then with floats. Keep this order, because the rounding
// depends on it.
void TarvPropertyComponentBase::paintNameAndValue (juce::Graphics& g, juce::Rectangle<int> area, int height)
{
    const auto left = juce::Justification::centredLeft;
    const auto colour = findColour (labelTextColourId).withMultipliedAlpha (isEnabled() ? 1.0f : 0.6f);
    const int nameStyle = boldLabel ? juce::Font::bold : juce::Font::plain;
    const auto largeFont = makeFont (static_cast<float> (std::min (height, 24)) * 0.65f, nameStyle);
    const auto areaHeight = static_cast<float> (area.getHeight());

    g.setColour (colour);
    g.setFont (largeFont);
    if (valueText.isEmpty())
    {
        // The lines are squeezed only if there is no space for another line, because drawFittedText squeezes
        // each line differently.
        juce::AttributedString text;
        text.append (getName(), largeFont, colour);
        text.setJustification (left);
        juce::TextLayout layout;
        layout.createLayout (text, static_cast<float> (area.getWidth()));
        if (layout.getHeight() <= areaHeight)
            layout.draw (g, area.toFloat());
        else
            g.drawFittedText (getName(), area, left,
                              static_cast<int> (areaHeight / largeFont.getHeight()) + 1);
        return;
    }

    const int valueLines = valueText.containsChar ('\n') || valueText.length() > 100 ? 2 : 1;
    const auto valueFont = makeFont (static_cast<float> (std::min (2 * height / 5, 10)) * 1.25f);
    const auto valueColour = colour.withMultipliedAlpha (0.8f);
    if (! valueBesideName)
    {
        const auto nameArea =
            area.removeFromTop (static_cast<int> (areaHeight * (valueLines == 1 ? 0.6f : 0.5f)));
        g.setFont (makeFont (static_cast<float> (std::min (3 * height / 5, 12)) * 1.25f, nameStyle));
        g.drawFittedText (getName(), nameArea, left, 1);
        g.setColour (valueColour);
        g.setFont (valueFont);
        g.drawFittedText (valueText, area, juce::Justification::topLeft, valueLines);
        return;
    }

    const int available = area.getWidth();
    const int nameWidth = static_cast<int> (textWidth (largeFont, getName()));
    const int valueWidth = static_cast<int> (textWidth (valueFont, valueText));
    int nameBox = nameWidth + 1, valueBox = valueWidth + 1;
    if (const int wanted = nameWidth + valueWidth + 6; wanted > available)
    {
        const auto factor = std::max (0.8f, static_cast<float> (available) / static_cast<float> (wanted));
        nameBox = static_cast<int> (static_cast<float> (nameBox) * factor);
        valueBox = static_cast<int> (static_cast<float> (valueBox) * factor);
    }
    if (nameBox > available)
        nameBox = std::max (available - std::min (valueBox, 20), std::min (nameBox, 20));

    g.drawFittedText (getName(), area.withWidth (nameBox), left, 1);
    g.setColour (valueColour);
    g.setFont (valueFont);
    g.drawFittedText (valueText, area.withTrimmedLeft (nameBox + 4), juce::Justification::centredRight,
                      valueLines);
}
