#pragma once

#include "app/update/OnlineUpdate.h"
#include "gui/toolkit/panels/LayoutLine.h"
#include "gui/toolkit/panels/SubWindowContentPanel.h"
#include "gui/toolkit/rows/SubPanelPropertyComponent.h"
#include "gui/toolkit/rows/TarvBooleanPropertyComponent.h"
#include "gui/toolkit/stack/TopBarPanel.h"
#include "gui/toolkit/widgets/MultilineLabel.h"

// The page "Online Update": the version that runs, whether there is a newer one, and what is new in it.
class UpdateOnlinePanel : public ScrollableSubWindowContentPanel,
                          private TopBarPanel::Listener,
                          private OnlineUpdate::Listener,
                          private juce::Button::Listener,
                          private TarvBooleanPropertyComponent::Listener
{
public:
    UpdateOnlinePanel();
    ~UpdateOnlinePanel() override;

    void attachedToSubWindow() override;

private:
    // What the page says about the last check.
    struct Texts
    {
        Tarv::BString result, title, details;
        bool isDownloadOffered = false;
    };

    static Texts getTexts();

    void layoutContent() override;
    void refresh();
    void sendCheckCommand();
    static void startDownload();

    void updateCheckStarted() override { refresh(); }

    void updateInfoReceived (bool, bool) override { refresh(); }

    void updateCheckFailed (const Tarv::BString&) override { refresh(); }

    void updateCheckFinished() override { refresh(); }

    void autoCheckChanged() override { refresh(); }

    void topBarDeleted (TopBarPanel*) override { topBar = nullptr; }

    void topBarButtonClicked (int index, juce::Button*) override;
    void buttonClicked (juce::Button* button) override;
    void booleanPropertyChanged (TarvBooleanPropertyComponent* row) override;

    TopBarPanel* topBar = nullptr; // of the page
    TarvBooleanPropertyComponent autoCheckRow;
    SubPanelPropertyComponent pauseRow;
    LayoutLine separatorLine;
    MultilineLabel versionLabel, resultLabel;
    TarvButton downloadButton;
    MultilineLabel downloadTitleLabel, detailsLabel;
};
