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

// The page of project files. It opens projects, and keeps the list of those that the user has added.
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

    // Adds the files to the list without copying them. Missing files and folders are reported as an error.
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

    bool editMode = false; // declared before the rows, because they read it in their constructors
    KSPlayerGUIEntry runningRow{ *this, {}, KSPlayerGUIEntry::Kind::running };
    juce::Label infoLabel;
    TarvVerticalScrollbox scrollBox{ std::make_unique<juce::Component>() };
    RowList<KSPlayerGUIEntry> projects{ *scrollBox.getViewedComponent() };
    SafePointer<TopBarPanel> topBar;
    std::unique_ptr<juce::FileChooser> fileChooser;
    std::unique_ptr<ProjectSearch> search; // the latest one
    int searchTicks = 0;
    bool refreshing = true; // true until the list is filled for the first time
    std::atomic<bool> syncRequested{ false }, rescanRequested{ false }, cancelRequested{ false };
};
