#pragma once

#include "foundation/ListenerList.h"
#include "gui/pages/PortOrder.h"
#include "gui/toolkit/panels/DelayedRebuild.h"
#include "midi/ports/MidiDeviceListListener.h"
#include "midi/routing/MIDIAliasManager.h"

#include <juce_gui_basics/juce_gui_basics.h>

// A list from which the user selects one port or alias. It updates itself and keeps the selection. A port or
// alias that was selected once stays in the list, even if the port disappears.
class MIDIListPanel : public juce::ListBox,
                      private juce::ListBoxModel,
                      private Tr::MIDIAliasManager::Listener,
                      private Tr::MidiDeviceListListener
{
public:
    // Combine these with the flags of PortOrder.
    enum Flag
    {
        noneRow = 0x20,        // "(none)"
        noneDontAskRow = 0x40, // "(none - don't ask again)"
        directionPrefix = 0x1000
    };

    class Listener
    {
    public:
        virtual ~Listener() = default;

        // `alias` is null if nothing is selected, or a special row such as "(none)".
        virtual void selectionChanged (MIDIListPanel*, Tr::MIDIAlias*) {}

        // The user has double-clicked a row, or pressed Return.
        virtual void itemChosen (MIDIListPanel*, Tr::MIDIAlias*) {}
    };

    explicit MIDIListPanel (int listFlags);
    ~MIDIListPanel() override;

    void addListener (Listener* listener) { listeners.add (listener); }

    // Hides the ports for which `newFilter` returns false, in addition to those that the flags hide.
    void setFilter (std::function<bool (const PortFacts&)> newFilter);

    void selectEntry (Tr::MIDIAlias* alias); // null selects "(none)", or nothing if there is no such row
    void selectDontAskRow();
    void scrollToSelection();

    Tr::MIDIAlias* getSelectedEntry() const;
    bool isDontAskRowSelected() const;

    void paintOverChildren (juce::Graphics& g) override;
    void visibilityChanged() override;
    void resized() override;

private:
    struct Selection
    {
        Tr::MIDIAlias* alias = nullptr;
        bool dontAsk = false;

        bool operator== (const Selection&) const = default;
    };

    // Disables a row while the right mouse button is pressed. JUCE selects rows with any button, but the
    // right one is for the menu of the window.
    struct RightPresses : juce::MouseListener
    {
        void mouseDown (const juce::MouseEvent& event) override
        {
            if (event.mods.isRightButtonDown())
                event.eventComponent->setEnabled (false);
        }

        void mouseUp (const juce::MouseEvent& event) override { event.eventComponent->setEnabled (true); }
    };

    void refill();
    void fill (const Selection& selection);
    void select (const Selection& selection);
    void tellSelection();
    int countSpecialRows() const;
    const PortFacts* entryOfRow (int row) const;
    juce::String textOfRow (int row) const;

    int getNumRows() override;
    void paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool isSelected) override;
    void selectedRowsChanged (int row) override;
    void listBoxItemDoubleClicked (int row, const juce::MouseEvent& event) override;
    void returnKeyPressed (int row) override;

    // Called on any thread.
    void aliasesChanged() override { changes.request(); }

    void listChanged() override { changes.request(); }

    void leaveManagers();

    RightPresses rightPresses;
    const int flags;
    std::function<bool (const PortFacts&)> filter;
    std::vector<PortFacts> entries;
    std::vector<Tr::MIDIAlias*> pinned; // were selected once, and therefore stay in the list
    Tarv::ListenerList<Listener> listeners;
    Selection toldSelection;
    // True while the selection changes in several steps, so that listeners aren't called for each.
    bool holdsNotices = false;
    DelayedRebuild changes{ [this] { refill(); }, 20, DelayedRebuild::Delay::runsOn };
};
