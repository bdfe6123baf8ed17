#pragma once

#include "gui/toolkit/rows/SubPanelPropertyComponent.h"

class RootWindowController;

// A row that shows one of several choices and opens a page to pick another.
class SubPanelEnumPropertyComponent : public SubPanelPropertyComponent,
                                      private TarvButtonPropertyComponent::Listener
{
public:
    class EnumListener
    {
    public:
        virtual ~EnumListener() = default;

        // The user picked a choice, which is selected now.
        virtual void subPanelEnumChanged (SubPanelEnumPropertyComponent* row) = 0;
    };

    // Without a controller the page can't open; without a listener no choice can be made.
    SubPanelEnumPropertyComponent (const juce::String& name, int id, RootWindowController* controller,
                                   EnumListener* listener);

    // For rows that are made before their page has one.
    void setRootWindowController (RootWindowController* controller) { rootWindowController = controller; }

    // Returns the index. An empty ID means the text; a choice with a known ID is not added again.
    int addChoice (const juce::String& text, const juce::String& id = {});

    void clearChoices();

    // -1 when there is none.
    int indexOfId (const juce::String& id) const { return ids.indexOf (id); }

    // Any other index selects nothing. Tells nobody.
    void setSelectedIndex (int index);

    int getSelectedIndex() const { return selectedIndex; }

    juce::String getSelectedId() const { return ids[selectedIndex]; }

    const juce::StringArray& getDisplayTexts() const { return displayTexts; }

    const juce::StringArray& getIds() const { return ids; }

    EnumListener* const enumListener;

    // Of the page with the choices; both may be empty.
    juce::String subPanelTitle, description;

    bool showSelectionAsValue = true;

    // What the row is about. It may be deleted before the row.
    SafePointer<juce::Component> userData;

private:
    void buttonPropertyClicked (TarvButtonPropertyComponent* row) override;

    RootWindowController* rootWindowController;
    juce::StringArray displayTexts, ids;
    int selectedIndex = -1;
};
