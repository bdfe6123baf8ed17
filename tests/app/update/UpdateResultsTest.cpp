// ctest: address-only link=gui_test_support
#include "app/HubProgram.h"
#include "app/OEMWindow.h"
#include "app/panel/TarvNetContentPanel.h"
#include "foundation/ApplicationSettings.h"
#include "gui/toolkit/boxes/BoxesOnScreen.h"

// What the user hears of a check that he asked for. While he sees the page about updates, that says it all;
// and an alert tells of a new version.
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
    constexpr int settings = 600, updates = 606, check = 801;

    const struct
    {
        int page;
        bool isByUser;
        const char *reply, *message;
    } cases[] = {
        { settings, true, newer, nullptr },
        { settings, true, newer,
          "A new version is available. Please check the Update Check page in Settings." },
        { settings, true, older, "You are using the latest version." },
        { settings, true, "<html>",
          "An error occurred when checking for updates online: invalid server response\n"
          "(maybe not connected to the Internet?)" },
        { settings, false, "<html>", nullptr },
        { settings, false, older, nullptr },
        { updates, true, "<html>", nullptr },
        { updates, true, older, nullptr },
    };

    for (const auto& [page, isByUser, reply, message] : cases)
    {
        panel.doCommand (page);
        isByUser ? panel.doCommand (check) : update.checkNow();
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
