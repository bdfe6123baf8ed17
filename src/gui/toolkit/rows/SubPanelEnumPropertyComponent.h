#pragma once

#include "gui/toolkit/rows/SubPanelPropertyComponent.h"

class RootWindowController;

// A row that shows one of several choices. It opens a page on which the user selects another one.
class SubPanelEnumPropertyComponent : public SubPanelPropertyComponent,
                                      private TarvButtonPropertyComponent::Listener
{
public:
    class EnumListener
    {
    public:
        virtual ~EnumListener() = default;

        // Called when the user has selected a choice. getSelectedIndex() returns it already.
        virtual void subPanelEnumChanged (SubPanelEnumPropertyComponent* row) = 0;
    };

    // Without a controller the page can't open, and without a listener the user can't select anything.
    SubPanelEnumPropertyComponent (const juce::String& name, int id, RootWindowController* controller,
                                   EnumListener* listener);

    // Call this if the row was created before its page had a controller.
    void setRootWindowController (RootWindowController* controller) { rootWindowController = controller; }

    // Returns the index of the choice. If `id` is empty, the text is used as the id. A choice with a known id
    // isn't added again.
    int addChoice (const juce::String& text, const juce::String& id = {});

    void clearChoices();

    // Returns -1 if there is no such choice.
    int indexOfId (const juce::String& id) const { return ids.indexOf (id); }

    // An invalid index selects nothing. The listener isn't called.
    void setSelectedIndex (int index);

    int getSelectedIndex() const { return selectedIndex; }

    juce::String getSelectedId() const { return ids[selectedIndex]; }

    const juce::StringArray& getDisplayTexts() const { return displayTexts; }

    const juce::StringArray& getIds() const { return ids; }

    EnumListener* const enumListener;

    // Texts for the page with the choices. Both may be empty.
    juce::String subPanelTitle, description;

    bool showSelectionAsValue = true;

    // The component that the row is about. It may be deleted before the row.
    SafePointer<juce::Component> userData;

private:
    void buttonPropertyClicked (TarvButtonPropertyComponent* row) override;

    RootWindowController* rootWindowController;
    juce::StringArray displayTexts, ids;
    int selectedIndex = -1;
};
