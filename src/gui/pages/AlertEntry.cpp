#include "gui/pages/AlertEntry.h"

#include "foundation/juce/JuceText.h"
#include "gui/toolkit/look/Drawing.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"

#include <algorithm>

static const juce::Colour noColour (0x00ffffff);

static juce::Rectangle<int> toRectangle (const AlertLayout::Area& area)
{
    return { area.x, area.y, area.width, area.height };
}

AlertEntry::AlertEntry (const Tarv::Alert& shownAlert) : SolidComponent (noColour), alert (shownAlert)
{
    widthDrivenLayout = true;
    if (! alert.title.isEmpty())
    {
        title = adopt (std::make_unique<TarvLabel> (Tarv::toJuce (alert.title)));
        title->setFont (title->getFont().boldened());
        title->setBorderSize ({});
    }
    text = adopt (std::make_unique<MultilineLabel>());
    text->setText (Tarv::toJuce (alert.text).trimEnd(), false);
    text->setVisible (! alert.text.isEmpty());

    closeButton = adopt (std::make_unique<BImageButton> ("Close"));
    closeButton->setImages ("close_button_light.svg");
    closeButton->setInsets (juce::BorderSize<int> (4));
    closeButton->addListener (this);

    for (size_t i = 0; i < buttons.size(); ++i)
        if (! alert.buttons[i].label.isEmpty())
        {
            buttons[i] = adopt (std::make_unique<TarvButton> (Tarv::toJuce (alert.buttons[i].label)));
            buttons[i]->setStyle ({ .drawOutline = true });
            buttons[i]->addListener (this);
        }
    applyColours();
}

// Deletes the children first, because a button with the keyboard focus calls its listener while it is
// deleted.
AlertEntry::~AlertEntry()
{
    deleteChildren();
}

void AlertEntry::setNeighbours (AlertLayout::Neighbours newNeighbours)
{
    if (neighbours == newNeighbours)
        return;
    neighbours = newNeighbours;
    updateLayout();
}

void AlertEntry::lookAndFeelChanged()
{
    applyColours();
}

void AlertEntry::applyColours()
{
    if (alert.info != 0)
        return;
    const bool isDark = TarvLookAndFeel::isDarkLook();
    const juce::Colour colour (isDark ? 0xffffffff : 0xff000000);
    setColour (TarvLookAndFeel::backgroundColourId, juce::Colour (isDark ? 0xff604040 : 0xffffffd0));
    setColour (juce::TextEditor::textColourId, colour);
    if (title != nullptr)
        title->setColour (juce::Label::textColourId, colour);
    text->setTextColour (colour);
    for (auto* button : buttons)
        if (button != nullptr)
            button->setColour (TarvLookAndFeel::outlineButtonTextColourId, colour);
    repaint();
}

void AlertEntry::layoutContent()
{
    if (getWidth() < 1)
        return;

    AlertLayout::Parts parts;
    parts.title = title != nullptr;
    parts.text = ! alert.text.isEmpty();
    parts.textHeightAt = [this] (int width)
    {
        text->setSize (width, text->getHeight());
        text->fitHeight();
        return text->getHeight();
    };
    for (size_t i = 0; i < buttons.size(); ++i)
        if (buttons[i] != nullptr)
            parts.buttonWidths[i] = std::max (80, buttons[i]->getBestWidthForHeight (30));

    const auto box = AlertLayout::placeParts (getWidth(), neighbours, parts);
    frame = box.frame;
    closeButton->setBounds (toRectangle (box.closeButton));
    text->setBounds (toRectangle (box.text));
    if (title != nullptr)
        title->setBounds (toRectangle (box.title));
    for (size_t i = 0; i < buttons.size(); ++i)
        if (buttons[i] != nullptr)
            buttons[i]->setBounds (toRectangle (box.buttons[i]));
    setSize (getWidth(), box.height);
    repaint();
}

void AlertEntry::paintBackground (juce::Graphics& g, juce::Colour colour)
{
    const PixelGrid grid (g, *this);
    const auto area = grid.align (toRectangle (frame).toFloat());
    g.setColour (colour);
    g.fillRoundedRectangle (area, 10);
    g.setColour (findColour (juce::TextEditor::textColourId).withAlpha (static_cast<juce::uint8> (0x80)));
    grid.drawRoundedOutline (area, 10, 2);
}

void AlertEntry::buttonClicked (juce::Button* button)
{
    auto* alerts = Tarv::Alerts::getExisting();
    if (alerts == nullptr)
        return;
    if (button == closeButton)
    {
        if (const auto current = alerts->find (alert.id))
            alerts->dismiss (alert.id, current->dismissKind);
        return;
    }
    for (size_t i = 0; i < buttons.size(); ++i)
        if (button == buttons[i])
            alerts->buttonPressed (alert.id, alert.buttons[i].action);
}
