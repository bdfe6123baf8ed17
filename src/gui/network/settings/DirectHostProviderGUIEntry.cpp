#include "gui/network/settings/DirectHostProviderGUIEntry.h"

#include "foundation/CompareText.h"
#include "foundation/juce/JuceText.h"
#include "gui/network/settings/DirectHostPanel.h"
#include "gui/pages/PortOrder.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"
#include "midi/routing/MIDIAlias.h"

#include <algorithm>

static constexpr int rowHeight = 46;

DirectHostProviderGUIEntry::DirectHostProviderGUIEntry (DirectHostPanel& page, const Port& shownPort) :
    owner (page)
{
    widthDrivenLayout = true;
    nameLabel->setJustificationType (juce::Justification::bottomLeft);
    statusLabel->setJustificationType (juce::Justification::topLeft);
    addAndMakeVisible (*nameLabel);
    addAndMakeVisible (*statusLabel);
    constexpr int switchHeight = 28;
    exposeSwitch.setSize (exposeSwitch.getBestWidth (switchHeight), switchHeight);
    exposeSwitch.onClick = [this]
    {
        Tr::M2NetDirectHostProvider::getInstance()->setPortExposed (port, exposeSwitch.getToggleState());
        owner.requestRebuild(); // shows the real state, because the provider may have refused the change
    };
    addAndMakeVisible (exposeSwitch);
    line.setMargins ({ 5, 10, 4, 3 });
    addAndMakeVisible (line);
    setSize (0, rowHeight);
    refresh (shownPort);
}

void DirectHostProviderGUIEntry::refresh (const Port& newPort)
{
    port = newPort;
    nameLabel->setText (toSingleLine (port.name), juce::dontSendNotification);
    statusLabel->setText (Tarv::toJuce (port.describeStatus()), juce::dontSendNotification);
    requestLayout();
    exposeSwitch.setToggleState (port.isExposed, juce::dontSendNotification);
    if (port.isAvailable)
        exposeSwitch.removeColour (TarvLookAndFeel::switchOnColourId);
    else
        exposeSwitch.setColour (TarvLookAndFeel::switchOnColourId, juce::Colour (0xffffa0a0));
}

bool DirectHostProviderGUIEntry::isBefore (const Port& a, const Port& b)
{
    // A missing port comes first.
    const auto compare = [] (const Tr::MIDIAlias* first, const Tr::MIDIAlias* second)
    {
        return first == nullptr || second == nullptr
                   ? static_cast<int> (first != nullptr) - static_cast<int> (second != nullptr)
                   : PortOrder::compareNames (first->getName(), second->getName());
    };
    if (const int order = Tarv::compareChars (a.name.c_str(), b.name.c_str(), true); order != 0)
        return order < 0;
    const int order = compare (a.input, b.input);
    return order != 0 ? order < 0 : compare (a.output, b.output) < 0;
}

void DirectHostProviderGUIEntry::rowDeleteFinished()
{
    owner.requestLayout();
}

void DirectHostProviderGUIEntry::layoutContent()
{
    if (getWidth() <= 0)
        return;
    constexpr int leastWidth = 200;
    const int width = std::max (getWidth(), leastWidth);
    const int right = width - exposeSwitch.getWidth();
    constexpr int roomAboveLine = 36;
    const int textHeight =
        nameLabel->getHeight() + (statusLabel->getText().isEmpty() ? 0 : 2 + statusLabel->getHeight());
    nameLabel->setBounds (10, (roomAboveLine - textHeight) / 2, right - 15, nameLabel->getHeight());
    statusLabel->setBounds (10, nameLabel->getBottom() + 2, right - 15, statusLabel->getHeight());
    exposeSwitch.setTopLeftPosition (right - 3, (roomAboveLine - exposeSwitch.getHeight()) / 2);
    line.setBounds (0, roomAboveLine, width, 10);
    setSize (width, rowHeight);
}
