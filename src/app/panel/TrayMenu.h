#pragma once

#include "foundation/juce/BMenu.h"
#include "qtmnp/hub/ConnectionListing.h"

#include <optional>
#include <utility>
#include <vector>

// The menu of the tray icon and the menu inside the window: their items, and what the numbers of the items
// mean. Independent of the window.

// Which items the program offers.
struct TrayMenuOptions
{
    bool showTitleItem = true;
    bool showWindowItems = true;
    bool showLogItem = true;
    bool showExitItem = true;
    bool showTrayIcon = true;
    bool minimizeToTrayEnabled = true;

    // This program sets these to false, so their items are never shown. Not used yet.
    bool showConnectMenu = true;
    bool showDisconnectMenu = true;
    bool showWebConfigMenu = true;
    bool showNotificationItems = true;
    bool showRescanItem = true;
    bool showAutoStartItem = true;
    bool showDocumentationPromptItem = true;
};

// The state of the program when the menu opens.
struct TrayMenuFacts
{
    Tarv::BString title;
    bool isWindowVisible = false;
    // Names of the presets in the menu, and whether they are on.
    std::vector<std::pair<Tarv::BString, bool>> presets;
    std::vector<Tr::NetMidiConnectionInfo> connections;
    bool isBoxOpen = false;
    std::vector<bool> notifications; // in the order of Notify::menu
    bool isAutostartOn = false;
    std::optional<bool> isDocumentationOn; // empty: no project is open
    bool hasLogText = false;
};

// The peers in the last menu. The number of a menu item determines the peer's index in one of these lists.
struct ConnectionNames
{
    // Texts in the menu, with the names of the peers.
    std::vector<std::pair<Tarv::BString, Tarv::BString>> toDisconnect, toConnect;
    std::vector<std::pair<Tarv::BString, Tarv::BString>> webPages; // names of peers, with addresses
};

void fillTrayMenu (Tr::BMenu& menu, const TrayMenuOptions& options, const TrayMenuFacts& facts,
                   bool isForTray, ConnectionNames& names);

// Whether a preset with this name is shown in the menu.
bool isMenuPreset (const Tarv::BString& name);

// Returns the first number of the range in WindowCommand that `id` belongs to, or `id` itself if it belongs
// to none.
int commandOf (int id);
