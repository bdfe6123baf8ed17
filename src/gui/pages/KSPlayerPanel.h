#pragma once

#include "foundation/AppEvents.h"
#include "gui/pages/KSPlayerGUIEntry.h"
#include "gui/pages/ProjectSearch.h"
#include "gui/toolkit/panels/RowList.h"
#include "gui/toolkit/panels/SubWindowContentPanel.h"
#include "gui/toolkit/panels/TarvVerticalScrollbox.h"
#include "gui/toolkit/stack/TopBarPanel.h"
#include "midi/master/KsMasterListener.h"

#include <atomic>
#include <memory>

// The page of project files: runs one of them, and keeps the list of those that the user added.
class KSPlayerPanel : public SubWindowContentPanel,
                      private TopBarPanel::Listener,
                      private Tr::KsMasterListener,
                      private juce::Timer,
                      private Tarv::AppEvents::Listener
{
public:
    KSPlayerPanel();
    ~KSPlayerPanel() override;

    bool isEditing() const { return editMode; }

    // Lists the files where they are. What is missing or a folder is reported as an error.
    void importProjectFiles (const juce::Array<juce::File>& files);

    void attachedToSubWindow() override;
    void subWindowSettled() override;
    bool keyPressed (const juce::KeyPress& key) override;

private:
    static Tarv::BString getRunningProject();
    void rescanProjects();
    void timerCallback() override;
    void syncWithRunningProject();
    void chooseProjectFiles();
    void removeMarked();
    void setEditMode (bool on);
    void cancelEdit();
    void updateTopBar();
    void setBusy (bool isBusy);
    void request (std::atomic<bool>& what);

    void layoutContent() override;
    void handleAsyncUpdate() override;
    void topBarButtonClicked (int index, juce::Button* button) override;

    void projectLoading (const Tarv::BString&) override { setBusy (true); }

    void projectRunning (const Tarv::BString&) override;
    void projectClosing() override;
    void projectClosed() override;

    void resumed (Tarv::AppEvents*) override { request (rescanRequested); }

    bool editMode = false; // Rows ask for it when they are made.
    KSPlayerGUIEntry runningRow{ *this, {}, KSPlayerGUIEntry::Kind::running };
    juce::Label infoLabel;
    TarvVerticalScrollbox scrollBox{ std::make_unique<juce::Component>() };
    RowList<KSPlayerGUIEntry> projects{ *scrollBox.getViewedComponent() };
    SafePointer<TopBarPanel> topBar;
    std::unique_ptr<juce::FileChooser> fileChooser;
    std::unique_ptr<ProjectSearch> search; // the last one
    int searchTicks = 0;
    bool refreshing = true; // Nothing was listed yet.
    std::atomic<bool> syncRequested{ false }, rescanRequested{ false }, cancelRequested{ false };
};
