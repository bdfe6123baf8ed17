#include "app/panel/TrayMenu.h"

#include "app/panel/NotificationSettings.h"
#include "foundation/ApplicationSettings.h"

#include <gtest/gtest.h>
#include <string>

using Tr::BMenu;
using Row = Tr::NetMidiConnectionInfo;

namespace
{

// Returns the text and number of each item, such as "Text 100". A ticked item has "*" behind it, a disabled
// one is in "(...)", and "[...]" holds the items of a submenu.
std::string toText (const BMenu& menu)
{
    std::string text;
    for (const auto* item : menu)
    {
        text += text.empty() ? "" : ", ";
        if (item->text == "-")
        {
            text += "-";
            continue;
        }
        auto entry = std::string (item->text.view()) + (item->id > 0 ? " " + std::to_string (item->id) : "")
                     + (item->ticked ? "*" : "");
        text += item->enabled ? entry : "(" + entry + ")";
        if (! item->isEmpty())
            text += " [" + toText (*item) + "]";
    }
    return text;
}

TrayMenuOptions none()
{
    return { false, false, false, false, false, false, false, false, false, false, false, false, false };
}

std::string makeMenu (const TrayMenuOptions& options, const TrayMenuFacts& facts, bool isForTray = true)
{
    BMenu menu;
    ConnectionNames names;
    fillTrayMenu (menu, options, facts, isForTray, names);
    return toText (menu);
}

Row peer (const char* name, Row::State state, Tr::ConnectionKind direction = Tr::ConnectionKind::outgoing)
{
    Row row;
    row.identity.name = name;
    row.state = state;
    row.direction = direction;
    return row;
}

} // namespace

TEST (TrayMenu, holdsWhatItsProgramOffers)
{
    auto application = none();
    application.showWindowItems = application.showLogItem = application.showExitItem = true;
    TrayMenuFacts facts;
    EXPECT_EQ (makeMenu (application, facts), "Show 100, Show on Main Monitor 103, -, Exit 104");
    facts.isWindowVisible = facts.hasLogText = true;
    EXPECT_EQ (makeMenu (application, facts),
               "Show 100, Minimize 102, Show on Main Monitor 103, Log Messages 50, -, Exit 104");
    EXPECT_EQ (makeMenu (application, facts, false), "Log Messages 50");

    facts.presets = { { "GUI SEPARATOR MENU", false },
                      { "GUI CHECKBOX MENU - Mute ", true },
                      { "GUI SEPARATOR MENU", false },
                      { "GUI CHECKBOX MENU -Solo", false } };
    EXPECT_EQ (makeMenu (application, facts, false), "Mute 1101*, -, Solo 1103, -, Log Messages 50");

    // While there are few settings, they are in the menu itself.
    auto options = none();
    options.showAutoStartItem = options.showDocumentationPromptItem = true;
    facts = {};
    facts.isDocumentationOn = true;
    EXPECT_EQ (makeMenu (options, facts), "Auto Start 62, Prompt For Documentation 63*");
    options.showNotificationItems = true;
    facts.notifications = { true, false, true, false, false };
    EXPECT_EQ (
        makeMenu (options, facts),
        "Settings [Accept or reject incoming connection 410*, Notify when connected 411, Notify when "
        "disconnected 412*, Notify available TarvBoxes 430, Notify available Network Devices 420, Auto "
        "Start 62, Prompt For Documentation 63*]");
}

TEST (TrayMenu, listsAtMostTheSwitchesThatHaveANumber)
{
    TrayMenuFacts facts;
    for (int i = 0; i < 95; ++i)
        facts.presets.emplace_back ("GUI CHECKBOX MENU -Part", false);
    const auto text = makeMenu (none(), facts);
    EXPECT_TRUE (text.ends_with ("Part 1189, Part 1190")) << text;
}

TEST (TrayMenu, offersPeersOnce)
{
    using enum Tr::ConnectionKind;

    const struct
    {
        std::vector<Row> rows;
        const char* disconnect;
    } cases[] = {
        { {}, "((none))" },
        { { peer ("Stage", Row::Connecting) }, "Stage [connecting] 10000" },
        { { peer ("Stage", Row::Offline), peer ("Stage", Row::Returning, incoming) },
          "Stage [pending] 10000" },
        { { peer ("Stage", Row::Returning, incoming), peer ("Stage", Row::Offline) },
          "Stage [pending] 10000" },
        { { peer ("b", Row::Connected), peer ("A", Row::AwaitingPassword),
            peer ("c", Row::Offline, incoming) },
          "A [waiting for password] 10000, b 10001, c [waiting] 10002, -, Disconnect All 19910" },
    };

    auto options = none();
    options.showDisconnectMenu = true;
    for (const auto& [rows, disconnect] : cases)
    {
        TrayMenuFacts facts;
        facts.connections = rows;
        EXPECT_EQ (makeMenu (options, facts), std::string ("Disconnect [") + disconnect + "]");
    }

    options.showDisconnectMenu = false;
    options.showConnectMenu = true;
    TrayMenuFacts facts;
    facts.isBoxOpen = true;
    EXPECT_EQ (makeMenu (options, facts), "Connect To [(Connect to IP... 535)]");
}

TEST (TrayMenu, mapsNumbersToCommands)
{
    const std::pair<int, int> cases[] = { { 0, 0 },         { 301, 301 },     { 302, 302 },
                                          { 399, 302 },     { 400, 400 },     { 1190, 1100 },
                                          { 1191, 1191 },   { 19900, 10000 }, { 19901, 19901 },
                                          { 19910, 19910 }, { 20998, 20000 }, { 20999, 20999 },
                                          { 21999, 21000 } };
    for (const auto& [id, command] : cases)
        EXPECT_EQ (commandOf (id), command);
}

TEST (NotificationSettings, storeOnlyWhatDiffersFromTheDefault)
{
    auto& settings = *Tarv::ApplicationSettings::getInstance()->getSection ("Current");
    for (const auto& notification : Notify::menu)
    {
        const bool isOn = notification.isOn();
        EXPECT_EQ (isOn, notification.isOnByDefault);
        notification.toggle();
        EXPECT_EQ (notification.isOn(), ! isOn);
        EXPECT_TRUE (settings.has (notification.key));
        notification.toggle();
        EXPECT_FALSE (settings.has (notification.key));
    }
}

TEST (NotificationSettings, tellOfMinimisingFourTimes)
{
    auto& settings = *Tarv::ApplicationSettings::getInstance()->getSection ("Current");
    for (int i = 0; i < 4; ++i)
        EXPECT_TRUE (takeMinimisingNotice());
    EXPECT_FALSE (Notify::minimizedToTray.isOn());
    EXPECT_EQ (settings.getInt ("NotifyMinimizedToTrayCounter", -1), 0);
    EXPECT_FALSE (takeMinimisingNotice());
}
