#include "gui/pages/MIDIAliasPanel.h"

#include "foundation/ApplicationSettings.h"
#include "gui/pages/MIDIAliasEditPanel.h"
#include "gui/pages/RowTexts.h"
#include "gui/toolkit/stack/RootWindowController.h"
#include "gui/toolkit/stack/ToolbarSubWindowContent.h"
#include "midi/ports/MidiManager.h"

#include <algorithm>
#include <functional>
#include <utility>

static constexpr auto* howToSeeAll = "Use the 'all' button above to see all ports.";
static constexpr int textHeight = 48;

MIDIAliasPanel::MIDIAliasPanel() : ScrollableSubWindowContentPanel ("MIDI Ports")
{
    setComponentID ("530");
    for (auto* header : { &inputHeader, &outputHeader })
    {
        makeSectionHeader (*header);
        addAndMakeVisible (header);
    }
    refreshingLabel.setBorderSize ({});
    for (auto* label : std::initializer_list<juce::Component*>{ &inputEmptyText, &outputEmptyText, &moreText,
                                                                &refreshingLabel })
        addChildComponent (label);
    moreText.setText (howToSeeAll, false);
    updateEmptyTexts();
    Tr::MIDIAliasManager::instance()->addListener (this);
    Tr::MidiManager::instance()->listListeners.add (this);
}

MIDIAliasPanel::~MIDIAliasPanel()
{
    if (auto* aliases = Tr::MIDIAliasManager::getExisting())
        aliases->removeListener (this);
    if (auto* manager = Tr::MidiManager::getExisting())
        manager->listListeners.remove (this);
    if (topBar != nullptr)
        topBar->removeListener (this);
}

void MIDIAliasPanel::attachedToSubWindow()
{
    topBar = ownerContent->ensureTopBar();
    topBar->addListener (this);
    topBar->showButton (TopBarPanel::rightButton, "all");
    updateAllButton();
}

void MIDIAliasPanel::subWindowSettled()
{
    changes.requestNow();
}

//==============================================================================
bool MIDIAliasPanel::showsAll()
{
    auto* settings = Tarv::ApplicationSettings::getExisting();
    return settings != nullptr && settings->getSection ("MIDI.ports")->getBool ("ShowAll", false);
}

void MIDIAliasPanel::topBarButtonClicked (int index, juce::Button*)
{
    if (index != TopBarPanel::rightButton)
        return;
    if (auto* settings = Tarv::ApplicationSettings::getExisting())
    {
        auto* section = settings->getSection ("MIDI.ports");
        if (showsAll())
            section->remove ("ShowAll");
        else
            section->setBool ("ShowAll", true);
    }
    updateEmptyTexts();
    updateAllButton();
    refreshing = true;
    rebuildList();
}

void MIDIAliasPanel::updateAllButton()
{
    if (topBar != nullptr)
        topBar->ensureButton (TopBarPanel::rightButton)
            ->setStyle (
                showsAll()
                    ? TarvButton::Style{}
                    : TarvButton::Style{ .drawOutline = true, .noFill = true, .outlineThickness = 1.0f });
}

void MIDIAliasPanel::updateEmptyTexts()
{
    const juce::String text =
        showsAll() ? juce::String ("There are no MIDI INPUT ports and aliases.\n") + howToGetPorts
                   : juce::String ("There are no MIDI INPUT ports currently used.\n") + howToSeeAll;
    inputEmptyText.setText (text, false);
    outputEmptyText.setText (text.replace ("INPUT", "OUTPUT"), false);
}

void MIDIAliasPanel::rebuildList()
{
    auto ports = collectPorts();
    const auto isListed = [all = showsAll()] (const PortFacts& port)
    { return AliasRowState::isListed (port, all); };
    hasMore = std::any_of (ports.begin(), ports.end(),
                           [&] (const PortFacts& port)
                           { return AliasRowState::isListed (port, true) && ! isListed (port); });
    std::erase_if (ports, std::not_fn (isListed));
    rows.update (
        ports, ! refreshing,
        [this] (const PortFacts& port) { return std::make_unique<AliasGUIEntry> (*this, port); },
        AliasGUIEntry::isBefore);
    refreshing = false;
    requestLayout();
}

void MIDIAliasPanel::openEditor (Tr::MIDIAlias* alias)
{
    auto* controller = ownerContent != nullptr ? ownerContent->getRootWindowController() : nullptr;
    if (controller != nullptr && controller->getTopSubWindow() == ownerContent)
        controller->pushScrollablePanel (new MIDIAliasEditPanel (*alias));
    else
        requestLayout();
}

//==============================================================================
int MIDIAliasPanel::placeSection (int y, bool isInput, TarvLabel& header, MultilineLabel& emptyText)
{
    header.setBounds (10, y, getWidth() - 13, 24);
    const int top = y + 24;
    const int bottom =
        rows.stack (top, getWidth(), [=] (const AliasGUIEntry& row) { return row.isInput() == isInput; });
    emptyText.setVisible (bottom == top && ! refreshing);
    emptyText.setBounds (10, top, getWidth() - 13, textHeight);
    return emptyText.isVisible() ? top + textHeight : bottom;
}

void MIDIAliasPanel::layoutContent()
{
    if (getWidth() <= 0)
    {
        setSize (getWidth(), 10);
        return;
    }
    rows.dropGone();
    const bool isWaiting = refreshing && rows.getRows().empty();
    int y = placeSection (0, true, inputHeader, inputEmptyText);
    y = placeSection (inputEmptyText.isVisible() ? y : y + 24, false, outputHeader, outputEmptyText);

    inputHeader.setVisible (! isWaiting);
    outputHeader.setVisible (! isWaiting);
    refreshingLabel.setVisible (isWaiting);
    refreshingLabel.setBounds (10, 0, getWidth() - 13, 24);
    if (topBar != nullptr)
        topBar->setBusy (isWaiting);

    // An empty section shows this hint already.
    moreText.setVisible (hasMore && ! isWaiting && ! inputEmptyText.isVisible()
                         && ! outputEmptyText.isVisible());
    if (moreText.isVisible())
    {
        moreText.setBounds (10, y + 12, getWidth() - 13, textHeight);
        y = moreText.getBottom();
    }
    setSize (getWidth(), y);
    if (! refreshing && std::exchange (missedToReveal, false))
        revealMissed();
}

// Scrolls to the first port that is needed but absent, because an alert about it may have led the user here.
void MIDIAliasPanel::revealMissed()
{
    const auto* row = rows.find ([] (const AliasGUIEntry& entry) { return entry.isMissed(); });
    auto* view = findParentComponentOfClass<juce::Viewport>();
    if (row != nullptr && view != nullptr && row->getBottom() > view->getViewArea().getBottom())
        view->setViewPosition (0, row->getY() - row->getHeight()); // also shows the row above
}
