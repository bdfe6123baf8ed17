// ctest: address-only link=gui_test_support
#include "app/HubProgram.h"
#include "app/OEMWindow.h"
#include "app/panel/TarvNetContentPanel.h"
#include "app/panel/WindowCommand.h"
#include "foundation/ApplicationSettings.h"
#include "gui/toolkit/boxes/BoxesOnScreen.h"

// What the user is told after asking for a check. If the page about updates is open, only the page shows the
// result. An alert announces a new version, so no box does at first.
TEST (UpdateResults, areToldOnce)
{
    HubProgram hub ({}, "KSPlayer");
    Tarv::ApplicationSettings::getInstance()->getSection ("Current")->setBool ("AutoStartAsked", true);
    OEMWindow window ("Tarv Network", hub);
    window.startUp();
    auto& panel = dynamic_cast<TarvNetContentPanel&> (*window.getContentComponent());
    auto& update = *OnlineUpdate::getInstance();
    update.serviceAddress = "https://updates";
    Tarv::BString asked;
    update.fetch = [&] (const Tarv::BString& url) { asked = url; };

    constexpr const char* newer = R"({"status":"ok","downloads":{"Linux":{"version":"99.0"}}})";
    constexpr const char* older = R"({"status":"ok","downloads":{"Linux":{"version":"1.0"}}})";
    using enum WindowCommand::Id;

    const struct
    {
        int page;
        bool isByUser;
        const char *reply, *message;
    } cases[] = {
        { settingsPage, true, newer, nullptr },
        { settingsPage, true, newer,
          "A new version is available. To see it, open \"Online Update\" in the settings." },
        { settingsPage, true, older, "You are using the latest version." },
        { settingsPage, true, "<html>",
          "Can't look for updates: the update server sent an answer that can't be read\n"
          "Check the internet connection, and try again." },
        { settingsPage, false, "<html>", nullptr },
        { settingsPage, false, older, nullptr },
        { updatesPage, true, "<html>", nullptr },
        { updatesPage, true, older, nullptr },
    };

    for (const auto& [page, isByUser, reply, message] : cases)
    {
        panel.doCommand (page);
        isByUser ? panel.doCommand (checkUpdates) : update.checkNow();
        update.finishCheck (asked, reply, false);
        support::runMessages();
        support::runMessages();
        ASSERT_EQ (support::frontBox() != nullptr, message != nullptr) << page << reply;
        if (message == nullptr)
            continue;
        EXPECT_EQ (support::messageOf (*support::frontBox()), message);
        support::pressButton ("ok");
        ASSERT_TRUE (support::waitForNoBox());
    }
}
