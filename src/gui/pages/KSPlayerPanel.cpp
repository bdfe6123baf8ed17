/*
 * Shows the running project above a list of project files, and keeps the paths that the user has
 * added in the settings. Requests for a cancel, a rescan or a sync only set atomic flags, which
 * the async handler works off later. A rescan starts a ProjectSearch, which the timer polls and
 * whose contents it merges into the rows. After each merge the row of the running project is
 * hidden in the list, because it is shown above. The edit mode holds back rescans and merges until
 * it ends.
 */
#include "gui/pages/KSPlayerPanel.h"

#include "engine/KsMaster.h"
#include "foundation/ApplicationSettings.h"
#include "foundation/ErrorMessageCallback.h"
#include "foundation/Files.h"
#include "foundation/Paths.h"
#include "foundation/juce/FileDialog.h"
#include "foundation/juce/JuceText.h"
#include "gui/toolkit/boxes/DialogBoxW.h"
#include "gui/toolkit/stack/RootWindowController.h"
#include "gui/toolkit/stack/ToolbarSubWindowContent.h"

#include <algorithm>

static constexpr const char* section = "KSProjects";
// The short tick lets the page notice the end of a search soon, while partial results are taken
// over only at each 25th tick: 25 * 20 ms = 500 ms.
static constexpr int tickMs = 20, ticksToWait = 25;

static Tarv::BStringList readStoredPaths()
{
    Tarv::BStringList paths;
    if (auto* settings = Tarv::ApplicationSettings::getExisting())
        settings->getSection (section)->getStringList ("Projects", paths);
    return paths;
}

static void writeStoredPaths (const Tarv::BStringList& paths)
{
    if (auto* settings = Tarv::ApplicationSettings::getExisting())
        settings->getSection (section)->setStringList ("Projects", paths);
}

//==============================================================================
KSPlayerPanel::KSPlayerPanel() : SubWindowContentPanel ("Korvan TN")
{
    setComponentID ("515");
    setWantsKeyboardFocus (true); // to receive Escape
    infoLabel.setJustificationType (juce::Justification::centredTop);
    infoLabel.setMinimumHorizontalScale (1);
    addChildComponent (runningRow);
    addChildComponent (infoLabel);
    addAndMakeVisible (scrollBox);
    Tr::KsMasterBase::addMasterListener (this);
    Tarv::AppEvents::getInstance()->addListener (this);
}

KSPlayerPanel::~KSPlayerPanel()
{
    // The events object may be gone by now, and the top bar is null if the page was never attached
    // or if the bar was deleted first.
    if (auto* events = Tarv::AppEvents::getExisting())
        events->removeListener (this);
    Tr::KsMasterBase::removeMasterListener (this);
    if (topBar != nullptr)
        topBar->removeListener (this);
}

void KSPlayerPanel::attachedToSubWindow()
{
    topBar = ownerContent->ensureTopBar();
    topBar->addListener (this);
    topBar->ensureButton (TopBarPanel::secondRightButton)
        ->setStyle ({ .drawOutline = true, .noFill = true, .outlineThickness = 1.5f, .ellipse = true });
    updateTopBar();
    // Picks up a project that was started before this page listened to the master.
    request (syncRequested);
}

void KSPlayerPanel::subWindowSettled()
{
    request (rescanRequested);
}

void KSPlayerPanel::request (std::atomic<bool>& what)
{
    // The flag must be set before the update is triggered, so that the handler finds it. Requests
    // of the same kind that arrive before the handler runs are merged into one.
    what = true;
    triggerAsyncUpdate();
}

// The list doesn't change while the user edits it.
void KSPlayerPanel::handleAsyncUpdate()
{
    SubWindowContentPanel::handleAsyncUpdate();
    // Comes first, because it ends the edit mode. A rescan that was held back can then run in the
    // same pass.
    if (cancelRequested.exchange (false))
        cancelEdit();
    // The order of the conditions matters: during the edit mode exchange() isn't reached, so the
    // request stays set until setEditMode (false) triggers the next update.
    if (! editMode && rescanRequested.exchange (false))
        rescanProjects();
    if (syncRequested.exchange (false))
        syncWithRunningProject();
}

//==============================================================================
void KSPlayerPanel::projectRunning (const Tarv::BString&)
{
    setBusy (false);
    request (syncRequested);
}

void KSPlayerPanel::projectClosing()
{
    setBusy (true);
    request (syncRequested);
}

void KSPlayerPanel::projectClosed()
{
    setBusy (false);
    request (syncRequested);
}

void KSPlayerPanel::setBusy (bool isBusy)
{
    if (topBar != nullptr)
        topBar->setBusy (isBusy);
}

Tarv::BString KSPlayerPanel::getRunningProject()
{
    return Tr::KsMaster::isProjectRunning() ? Tr::KsMasterBase::getProjectFile() : Tarv::BString();
}

void KSPlayerPanel::syncWithRunningProject()
{
    const auto path = getRunningProject();
    runningRow.setVisible (! path.isEmpty());
    if (path != runningRow.getProject().path)
        runningRow.refresh ({ path });
    // Rows that fade away are left as they are. Without a running project the path is empty, so
    // the other rows with a path become visible again.
    for (const auto& row : projects.getRows())
        if (! row->isDeleted())
            row->setVisible (row->getProject().path != path);
    updateLayout();
}

void KSPlayerPanel::rescanProjects()
{
    // Replaces a search that may still be going on, so the timer only ever reads the latest one.
    search = std::make_unique<ProjectSearch> (readStoredPaths());
    searchTicks = 0;
    startTimer (tickMs);
}

// Updates the list every 500 ms until all drives have responded. The list doesn't change while the user edits
// it.
void KSPlayerPanel::timerCallback()
{
    const bool isComplete = search->isComplete();
    // A complete search passes at once, an incomplete one at ticks 25, 50 and so on. During the
    // edit mode the timer goes on but the count stands still, so a finished result is taken over
    // at the first tick after editing.
    if (editMode || (! isComplete && ++searchTicks % ticksToWait != 0))
        return;
    if (isComplete)
        stopTimer();
    const auto stored = readStoredPaths();
    // The user has added or removed paths since the search began. Its contents could bring back a
    // removed row or lack a new one, so they are dropped and the search starts again.
    if (stored.join() != search->stored.join())
        return rescanProjects();
    const auto contents = search->getContents();
    // Partial results never reach the settings. The timer is already stopped here, so the changed
    // list isn't compared with this search again.
    if (isComplete && contents.stored.join() != stored.join())
        writeStoredPaths (contents.stored);

    projects.update (
        contents.projects, ! refreshing,
        [this] (const ProjectList::Project& project)
        { return std::make_unique<KSPlayerGUIEntry> (*this, project, KSPlayerGUIEntry::Kind::listed); },
        [] (const KSPlayerGUIEntry& a, const KSPlayerGUIEntry& b)
        { return ProjectList::isBefore (a.getProject().path, b.getProject().path); });
    // Cleared after update() has read it, but before the sync, whose layout chooses the text for
    // an empty list by it.
    refreshing = false;
    syncWithRunningProject();
}

//==============================================================================
void KSPlayerPanel::importProjectFiles (const juce::Array<juce::File>& files)
{
    auto* settings = Tarv::ApplicationSettings::getExisting();
    if (files.isEmpty() || settings == nullptr)
        return;

    auto stored = readStoredPaths();
    std::vector<Tarv::BString> refused;
    bool isAnyAccepted = false;
    for (const auto& file : files)
    {
        const auto path = Tarv::fromJuce (file.getFullPathName());
        // Ends up as the folder of the first accepted file, or of the last file if all are
        // refused. With a missing /a/x followed by existing /b/y and /c/z, it is set to /a, then
        // to /b, and stays there.
        if (! isAnyAccepted)
            settings->getSection (section)->setString ("LastDir", Tarv::parentDirectory (path));
        if (! Tarv::fileExists (path))
        {
            refused.push_back (path);
            continue;
        }
        isAnyAccepted = true;
        // A project that already has a row isn't stored again. addUnique() covers paths that are
        // stored but have no row yet.
        const bool isShown =
            projects.find ([&] (const KSPlayerGUIEntry& row) { return row.getProject().path == path; })
            != nullptr;
        if (! isShown)
            stored.list.addUnique (path);
    }
    if (const auto text = ProjectList::textForRefused (refused, static_cast<size_t> (files.size()));
        ! text.isEmpty())
    {
        Tarv::logError (text);
        DialogBoxW::showError (text);
    }
    // Also reached when some files were refused, so the accepted ones are kept.
    writeStoredPaths (stored);
    request (rescanRequested);
}

void KSPlayerPanel::chooseProjectFiles()
{
    auto* controller = ownerContent->getRootWindowController();
    if (controller == nullptr || controller->getTopSubWindow() != ownerContent)
        return;
    auto* settings = Tarv::ApplicationSettings::getExisting();
    const auto last = settings != nullptr ? settings->getString (section, "LastDir") : Tarv::BString();
    using Browser = juce::FileBrowserComponent;
    // The chooser is a member because the dialog is still open when this function returns.
    // Destroying the chooser would end the dialog.
    fileChooser = Tarv::openFileDialog (
        "Select one or more Korvan project files",
        last.isEmpty() ? juce::File::getSpecialLocation (juce::File::userHomeDirectory)
                       : juce::File (Tarv::toJuce (last)),
        "*.tksp;*.tkse", Browser::openMode | Browser::canSelectFiles | Browser::canSelectMultipleItems,
        [this] (const juce::Array<juce::File>& chosen) { importProjectFiles (chosen); });
}

//==============================================================================
void KSPlayerPanel::setEditMode (bool on)
{
    if (editMode == on)
        return;
    editMode = on;
    runningRow.setEditMode (on);
    for (const auto& row : projects.getRows())
        row->setEditMode (on);
    // In the edit mode the back button means "Cancel", so it must not close the window.
    ownerContent->backClosesWindow = ! on;
    updateLayout();
    if (on)
        grabKeyboardFocus();
    else
        triggerAsyncUpdate(); // runs a search that was postponed
}

void KSPlayerPanel::cancelEdit()
{
    setEditMode (false);
    // Hiding a mark doesn't reset it. Without this, the old marks would show up again at the next
    // edit.
    for (const auto& row : projects.getRows())
        row->clearMark();
}

void KSPlayerPanel::removeMarked()
{
    auto stored = readStoredPaths();
    // Must run before the edit mode ends, because a row counts as marked only while its mark is
    // visible. Only the path is taken off the list; the project file itself isn't touched.
    for (const auto& row : projects.getRows())
        if (row->isMarked())
        {
            row->startDeleteAnimation();
            stored.list.remove (row->getProject().path);
        }
    writeStoredPaths (stored);
    setEditMode (false);
}

bool KSPlayerPanel::keyPressed (const juce::KeyPress& key)
{
    // Outside the edit mode the key is left to others, so Escape keeps its usual effect there.
    if (! editMode || key != juce::KeyPress::escapeKey)
        return false;
    cancelEdit();
    return true;
}

// "Cancel" is only requested here, and handled later. The page receives the same click after this function.
// If the edit mode had ended by then, the page would take the click for "Back" and close.
void KSPlayerPanel::topBarButtonClicked (int index, juce::Button*)
{
    if (index == TopBarPanel::secondRightButton)
        chooseProjectFiles();
    else if (index == TopBarPanel::backButton && editMode)
        request (cancelRequested);
    else if (index == TopBarPanel::rightButton && editMode)
        removeMarked();
    else if (index == TopBarPanel::rightButton)
        setEditMode (true);
}

void KSPlayerPanel::updateTopBar()
{
    if (topBar == nullptr)
        return;
    // The captions follow the edit mode at each layout. "Done" is enabled even without rows, so
    // that the user can leave the edit mode, while "Edit" needs at least one row.
    topBar->showButton (TopBarPanel::backButton, editMode ? "Cancel" : "Back");
    topBar->showButton (TopBarPanel::rightButton, editMode ? "Done" : "Edit")
        ->setEnabled (editMode || ! projects.getRows().empty());
    topBar->showButton (TopBarPanel::secondRightButton, "+")->setVisible (! editMode);
}

void KSPlayerPanel::layoutContent()
{
    if (getWidth() <= 0 || getHeight() <= 0)
        return;
    int y = 5;
    if (runningRow.isVisible())
    {
        runningRow.setBounds (0, y, getWidth(), runningRow.getHeight());
        y = runningRow.getBottom();
    }
    // Rows that have finished fading must go first. Otherwise the text for an empty list and the
    // state of "Edit" would still count them.
    projects.dropGone();
    infoLabel.setVisible (projects.getRows().empty());
    infoLabel.setText (refreshing ? "Refreshing..."
                                  : "No files available. You can add Korvan project files with the + button "
                                    "at top.",
                       juce::dontSendNotification);
    if (infoLabel.isVisible())
    {
        infoLabel.setBounds (10, y, getWidth() - 20, 60);
        y += 60;
    }
    scrollBox.setBounds (10, y, getWidth() - 10, std::max (0, getHeight() - y));

    auto& content = *scrollBox.getViewedComponent();
    // The hidden row of the running project takes no space. Deleted rows keep theirs until they
    // are dropped.
    const int height =
        projects.stack (0, content.getWidth(),
                        [] (const KSPlayerGUIEntry& row) { return row.isVisible() || row.isDeleted(); });
    content.setSize (content.getWidth(), height);
    updateTopBar();
}
