#include "gui/network/settings/DirectHostPanel.h"

#include "gui/toolkit/stack/ToolbarSubWindowContent.h"
#include "midi/ports/MidiManager.h"

using Tr::M2NetDirectHostProvider;

DirectHostPanel::DirectHostPanel() : ScrollableSubWindowContentPanel ("Network MIDI 2.0 Direct Ports")
{
    setComponentID ("520");
    description.setText ("Here you can expose MIDI ports on the MIDI 2.0 network. Each MIDI port will appear "
                         "as an individual network device.",
                         false);
    separatorLine.setMargins ({ 10, 10, 4, 3 });
    emptyLabel.setJustificationType (juce::Justification::centredTop);
    emptyLabel.setMinimumHorizontalScale (1);
    emptyLabel.setBorderSize ({ 1, 0, 1, 0 });
    addAndMakeVisible (description);
    addAndMakeVisible (separatorLine);
    addChildComponent (emptyLabel);
    Tr::MidiManager::instance()->listListeners.add (this);
    M2NetDirectHostProvider::getInstance()->listeners.add (this);
}

DirectHostPanel::~DirectHostPanel()
{
    if (auto* provider = M2NetDirectHostProvider::getExisting())
        provider->listeners.remove (this);
    if (auto* manager = Tr::MidiManager::getExisting())
        manager->listListeners.remove (this);
}

void DirectHostPanel::attachedToSubWindow()
{
    ownerContent->ensureTopBar()->setBusy (! isFilled);
}

void DirectHostPanel::rebuild()
{
    rows.update (
        M2NetDirectHostProvider::getInstance()->listSelectablePorts(), isFilled,
        [this] (const auto& port) { return std::make_unique<DirectHostProviderGUIEntry> (*this, port); },
        [] (const auto& a, const auto& b)
        { return DirectHostProviderGUIEntry::isBefore (a.getPort(), b.getPort()); });
    isFilled = true;
    if (ownerContent != nullptr)
        ownerContent->ensureTopBar()->setBusy (false);
    requestLayout();
}

void DirectHostPanel::layoutContent()
{
    if (getWidth() < 1)
        return;
    const auto column = getColumn (getWidth());
    description.setBounds (column.getStart(), 10, column.getLength(), 14);
    description.fitHeight();
    separatorLine.setBounds (0, description.getBottom(), getWidth(), 15);

    rows.dropGone();
    emptyLabel.setVisible (isFilled && rows.getRows().empty());
    emptyLabel.setBounds (column.getStart(), separatorLine.getBottom(), column.getLength(), 60);
    const int bottom = rows.stack (separatorLine.getBottom(), getWidth());
    setSize (getWidth(), (emptyLabel.isVisible() ? emptyLabel.getBottom() : bottom) + 10);
}
