#include "app/ProductLinks.h"
#include "app/panel/TarvNetContentPanel.h"
#include "app/panel/WindowCommand.h"
#include "foundation/ApplicationSettings.h"
#include "foundation/DateText.h"
#include "gui/toolkit/boxes/DialogBoxW.h"
#include "gui/toolkit/window/BWindow.h"

using Tarv::BString;

static constexpr const char* lastReminderKey = "AutoCheckLastWarning";

static Tarv::ApplicationSettings::Section* findUpdateSettings()
{
    auto* settings = Tarv::ApplicationSettings::getExisting();
    return settings != nullptr ? settings->getSection ("OnlineUpdate") : nullptr;
}

static void noteReminder()
{
    if (auto* settings = findUpdateSettings())
        settings->setString (lastReminderKey, Tarv::formatDateTime (std::time (nullptr)));
}

void TarvNetContentPanel::setUpUpdateChecks()
{
    auto* update = OnlineUpdate::getInstance();
    update->serviceAddress = ProductLinks::updateService;
    update->productId = productId;
    update->currentVersion = productVersion;
    update->listeners.add (this);
}

// Whether the user sees the page about updates, which shows the result itself.
static bool isPageSeen (const RootWindowController& controller)
{
    return controller.isTopSubWindow (juce::String (WindowCommand::updatesPage));
}

void TarvNetContentPanel::checkForUpdates()
{
    userCheck = UserCheck::running;
    OnlineUpdate::getInstance()->checkNow();
}

// --- Results of a check that the user asked for -------------------------------------------------------

// A new version is reported by an alert, so no box is needed.
void TarvNetContentPanel::updateInfoReceived (bool changed, bool newVersion)
{
    if (userCheck == UserCheck::running && changed && newVersion)
        userCheck = UserCheck::told;
}

void TarvNetContentPanel::updateCheckFailed (const BString& errorText)
{
    if (userCheck != UserCheck::running)
        return;
    userCheck = UserCheck::told;
    if (! isPageSeen (rootWindowController))
        DialogBoxW::showInformation ("Can't look for updates: " + errorText
                                     + "\nCheck the internet connection, and try again.");
}

void TarvNetContentPanel::updateCheckFinished()
{
    if (std::exchange (userCheck, UserCheck::none) == UserCheck::running
        && ! isPageSeen (rootWindowController))
        DialogBoxW::showInformation (
            BString (OnlineUpdate::getInstance()->isNewVersionAvailable()
                         ? "A new version is available. To see it, open \"Online Update\" in the settings."
                         : "You are using the latest version."));
}

void TarvNetContentPanel::newVersionAvailable (const BString&, const BString&, const BString& message)
{
    if (! BWindow::mainWindow->isInFront())
        showTrayNotice (message + ". Open the program to update.", {});
}

// --- The reminder to search for updates ---------------------------------------------------------------

void TarvNetContentPanel::autoCheckChanged()
{
    if (! OnlineUpdate::isAutoCheckEnabled())
        noteReminder();
}

TarvNetContentPanel::UpdateReminder
TarvNetContentPanel::chooseUpdateReminder (std::time_t last, std::time_t now, bool isOtherVersion)
{
    constexpr std::time_t pause = 90 * 86400;
    if (last <= 0)
        return UpdateReminder::switchOn;
    return isOtherVersion || now - last > pause ? UpdateReminder::ask : UpdateReminder::none;
}

void TarvNetContentPanel::remindOfUpdateChecks()
{
    const auto* settings = findUpdateSettings();
    if (*ProductLinks::updateService == 0 || settings == nullptr || OnlineUpdate::isAutoCheckEnabled())
        return;

    const auto last = Tarv::parseDateTime (settings->getString (lastReminderKey));
    const auto reminder =
        chooseUpdateReminder (last, std::time (nullptr), ! (lastRunVersion == productVersion));
    if (reminder == UpdateReminder::none)
        return;
    noteReminder();
    if (reminder == UpdateReminder::ask)
        return DialogBoxW::confirmAsync (
            "The program doesn't look for updates by itself, so you may miss important ones.\n\nThe search "
            "is anonymous, and you decide when to install an update.\n\nDo you want to switch it on?",
            [] (bool confirmed, const DialogBoxW::ReturnInfo&)
            {
                if (auto* update = OnlineUpdate::getExisting())
                    update->setAutoCheck (confirmed);
            });
    OnlineUpdate::getInstance()->setAutoCheck (true);
    DialogBoxW::showInformation (BString (
        "From now on, the program looks for updates by itself.\nIt tells you when there is one, and you "
        "decide when to install it.\nYou can switch this off in the settings."));
}
