#pragma once

#include "foundation/juce/BMenu.h"
#include "qtmnp/hub/ConnectionListing.h"

#include <optional>
#include <utility>
#include <vector>

// The menu of the tray icon, and that inside the window: what it holds and what its numbers mean. Plain code.

// What a program offers in it.
struct TrayMenuOptions
{
    bool showTitleItem = true;
    bool showWindowItems = true;
    bool showLogItem = true;
    bool showExitItem = true;
    bool showTrayIcon = true;
    bool minimizeToTrayEnabled = true;

    // Off in Tarv Network. Nothing calls this yet.
    bool showConnectMenu = true;
    bool showDisconnectMenu = true;
    bool showWebConfigMenu = true;
    bool showNotificationItems = true;
    bool showRescanItem = true;
    bool showAutoStartItem = true;
    bool showDocumentationPromptItem = true;
};

// How things stand when it opens.
struct TrayMenuFacts
{
    Tarv::BString title;
    bool isWindowVisible = false;
    std::vector<std::pair<Tarv::BString, bool>> presets; // of the menu; and whether they are on
    std::vector<Tr::NetMidiConnectionInfo> connections;
    bool isBoxOpen = false;
    std::vector<bool> notifications; // as Notify::menu
    bool isAutostartOn = false;
    std::optional<bool> isDocumentationOn; // none: there is no project
    bool hasLogText = false;
};

// Whom the numbers of the menu last built mean.
struct ConnectionNames
{
    // Texts in the menu, and peers.
    std::vector<std::pair<Tarv::BString, Tarv::BString>> toDisconnect, toConnect;
    std::vector<std::pair<Tarv::BString, Tarv::BString>> webPages; // peers, and addresses
};

void fillTrayMenu (Tr::BMenu& menu, const TrayMenuOptions& options, const TrayMenuFacts& facts,
                   bool isForTray, ConnectionNames& names);

// A preset of this name has a place in the menu.
bool isMenuPreset (const Tarv::BString& name);

// As users know him.
Tarv::BString nameOf (const Tr::NetMidiIdentity& peer);

// The first number of the range that the number belongs to, else the number itself.
int commandOf (int id);
