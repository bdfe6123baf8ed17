#pragma once

#include "app/update/OnlineUpdate.h"
#include "gui/toolkit/rows/SubPanelEnumPropertyComponent.h"
#include "gui/toolkit/rows/TarvBooleanPropertyComponent.h"
#include "gui/toolkit/rows/TarvEnumPropertyComponent.h"
#include "gui/toolkit/rows/TarvTextEditorPropertyComponent.h"
#include "gui/toolkit/rows/TarvTextPropertyComponent.h"
#include "gui/toolkit/stack/ToolbarSubWindowContent.h"
#include "midi/master/KsMasterListener.h"
#include "qtmnp/hub/NetMidiConnectionListener.h"

// The page "Settings". A new network name of the computer takes effect when the user has finished typing, or
// when the page is hidden.
class TarvNetSettings : public ToolbarSubWindowContent,
                        private TarvButtonPropertyComponent::Listener,
                        private TarvBooleanPropertyComponent::Listener,
                        private TarvEnumPropertyComponent::Listener,
                        private TarvTextEditorPropertyComponent::Listener,
                        private SubPanelEnumPropertyComponent::EnumListener,
                        private juce::Button::Listener,
                        private Tr::KsMasterListener,
                        private Tr::NetMidiConnectionListener,
                        private OnlineUpdate::Listener
{
public:
    TarvNetSettings();
    ~TarvNetSettings() override;

    void visibilityChanged() override;
    void lookAndFeelChanged() override;
    void rootWindowControllerChanged() override;

protected:
    void createTopBar() override;
    void handleAsyncUpdate() override;

private:
    using Rows = juce::Array<juce::PropertyComponent*>;

    Rows makeNameRows();
    Rows makeGeneralRows();
    static Rows makeNotificationRows();
    Rows makeAppearanceRows();
    Rows makeSupportRows();
    Rows makeTransferRows();
    static Rows makeAboutRows();

    void showNetworkName();
    void applyNetworkName();
    void checkNetworkName();
    void refreshRows();

    void textPropertyChanged (TarvTextEditorPropertyComponent*) override { checkNetworkName(); }

    void textPropertyCommitted (TarvTextEditorPropertyComponent*) override { applyNetworkName(); }

    void buttonPropertyClicked (TarvButtonPropertyComponent* row) override;
    void booleanPropertyChanged (TarvBooleanPropertyComponent* row) override;
    void enumPropertyChanged (TarvEnumPropertyComponent*, int selectedIndex, int) override;
    void subPanelEnumChanged (SubPanelEnumPropertyComponent* row) override;
    void buttonClicked (juce::Button*) override;
    void settingsParsed() override;

    void localIdentityChanged() override { triggerAsyncUpdate(); }

    void updateCheckFinished() override { refreshRows(); }

    // These belong to the sections of the page. They are null until the sections are created.
    TarvTextEditorPropertyComponent* nameRow = nullptr;
    TarvTextPropertyComponent* nameErrorRow = nullptr;
    juce::String shownName; // if the editor contains another text, the user has typed it
    SubPanelPropertyComponent* updatesRow = nullptr;
    TarvBooleanPropertyComponent* autostartRow = nullptr;
    SubPanelEnumPropertyComponent* scalingRow = nullptr;
    TarvEnumPropertyComponent* colorSchemeRow = nullptr;
};
