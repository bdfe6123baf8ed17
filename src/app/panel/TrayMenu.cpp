#include "app/panel/TrayMenu.h"

#include "app/panel/NotificationSettings.h"
#include "app/panel/WindowCommand.h"
#include "foundation/BStringList.h"

#include <algorithm>

using Tarv::BString;
using Tr::BMenu;
using Row = Tr::NetMidiConnectionInfo;

static constexpr const char* switchPreset = "GUI CHECKBOX MENU -";
static constexpr const char* separatorPreset = "GUI SEPARATOR MENU";

int commandOf (int id)
{
    using namespace WindowCommand;
    for (const auto& [first, last] : { projects, presets, connected, available, webPages })
        if (id >= first && id <= last)
            return first;
    return id;
}

bool isMenuPreset (const BString& name)
{
    return name.startsWith (switchPreset) || name == separatorPreset;
}

static void addPresets (BMenu& menu, const TrayMenuFacts& facts)
{
    const auto [first, last] = WindowCommand::presets;
    for (size_t i = 0; i < facts.presets.size() && first + static_cast<int> (i) <= last; ++i)
    {
        const auto& [name, isOn] = facts.presets[i];
        if (name == separatorPreset)
            menu.addSeparator();
        else
            menu.addItem (BMenu (name.substring (BString (switchPreset).length()).trim(),
                                 first + static_cast<int> (i), isOn));
    }
}

// --- Connections --------------------------------------------------------------------------------------

using Names = std::vector<std::pair<BString, BString>>;

static bool contains (const Names& names, const BString& text)
{
    return std::any_of (names.begin(), names.end(), [&] (const auto& entry) { return entry.first == text; });
}

static void sort (Names& names)
{
    std::stable_sort (names.begin(), names.end(),
                      [] (const auto& a, const auto& b)
                      { return Tarv::BStringList::compareIgnoreCase (a.first, b.first) < 0; });
}

// If this computer waits for a peer's call and also calls it, the peer is listed only once.
static void addToDisconnect (Names& names, const Row& row)
{
    const auto& name = row.identity.knownName();
    const auto add = [&] (const char* status) { names.emplace_back (name + status, name); };
    switch (row.state)
    {
        case Row::Offline:
        case Row::Returning:
            if (contains (names, name) || contains (names, name + " [pending]"))
                return;
            if (row.direction == Tr::ConnectionKind::incoming)
                return add (" [waiting]");
            std::erase_if (names, [&] (const auto& entry) { return entry.first == name + " [waiting]"; });
            return add (" [pending]");
        case Row::Connecting:
            return add (" [connecting]");
        case Row::AwaitingAcceptance:
            return add (" [authenticating]");
        case Row::AwaitingPassword:
            return add (" [waiting for password]");
        default:
            return add ("");
    }
}

static ConnectionNames collectNames (const TrayMenuOptions& options, const std::vector<Row>& rows)
{
    ConnectionNames names;
    for (const auto& row : rows)
    {
        const auto& name = row.identity.knownName();
        if (options.showDisconnectMenu && row.state > Row::Available)
            addToDisconnect (names.toDisconnect, row);
        else if (options.showConnectMenu && row.canConnect())
            names.toConnect.emplace_back (name, name);

        if (options.showWebConfigMenu && row.state != Row::None && row.state != Row::Offline
            && row.identity.isTarvBox())
            if (std::pair page (name, row.identity.getWebUrl());
                std::find (names.webPages.begin(), names.webPages.end(), page) == names.webPages.end())
                names.webPages.push_back (page);
    }
    sort (names.toDisconnect);
    sort (names.toConnect);
    sort (names.webPages);
    return names;
}

static void addNames (BMenu& menu, const Names& names, const WindowCommand::Range& range)
{
    int id = range.first;
    for (const auto& [text, peer] : names)
    {
        if (id > range.last)
            return;
        if (! text.trim().isEmpty())
            menu.addItem (BMenu (text.trim(), id));
        ++id;
    }
}

static void addConnectionMenus (BMenu& menu, const TrayMenuOptions& options, const TrayMenuFacts& facts,
                                const ConnectionNames& names)
{
    if (options.showConnectMenu)
    {
        auto& connect = *menu.addSubMenu ("Connect To");
        addNames (connect, names.toConnect, WindowCommand::available);
        connect.addSeparator();
        connect.addItem (BMenu ("Connect to IP...", WindowCommand::addressPage, false, ! facts.isBoxOpen));
    }
    if (! options.showDisconnectMenu)
        return;
    auto& disconnect = *menu.addSubMenu ("Disconnect");
    addNames (disconnect, names.toDisconnect, WindowCommand::connected);
    if (names.toDisconnect.empty())
        disconnect.addItem (BMenu ("(none)", -1, false, false));
    if (names.toDisconnect.size() < 2)
        return;
    disconnect.addSeparator();
    disconnect.addItem (BMenu ("Disconnect All", WindowCommand::disconnectAll));
}

// --- The complete menu --------------------------------------------------------------------------------

static void addWindowItems (BMenu& menu, const TrayMenuFacts& facts)
{
    menu.addItem (BMenu ("Show", WindowCommand::showWindow));
    if (facts.isWindowVisible)
        menu.addItem (BMenu ("Minimize", WindowCommand::minimiseWindow));
    menu.addItem (BMenu ("Show on Main Monitor", WindowCommand::showOnMainMonitor));
}

// If there are fewer than three settings, they are put into the menu itself.
static void addSettings (BMenu& menu, const TrayMenuOptions& options, const TrayMenuFacts& facts)
{
    BMenu settings ("Settings");
    if (options.showNotificationItems)
        for (size_t i = 0; i < Notify::menu.size(); ++i)
            settings.addItem (BMenu (Notify::menu[i].text, Notify::menu[i].command,
                                     i < facts.notifications.size() && facts.notifications[i]));
    if (options.showAutoStartItem)
        settings.addItem (BMenu ("Auto Start", WindowCommand::toggleAutostart, facts.isAutostartOn));
    if (options.showDocumentationPromptItem && facts.isDocumentationOn)
        settings.addItem (
            BMenu ("Prompt For Documentation", WindowCommand::toggleDocumentation, *facts.isDocumentationOn));

    constexpr int fewest = 3;
    if (settings.size() >= fewest)
        return menu.addItem (settings, true);
    for (const auto* item : settings)
        menu.addItem (*item);
}

void fillTrayMenu (BMenu& menu, const TrayMenuOptions& options, const TrayMenuFacts& facts, bool isForTray,
                   ConnectionNames& names)
{
    names = collectNames (options, facts.connections);
    if (isForTray && options.showWindowItems)
        addWindowItems (menu, facts);

    addPresets (menu, facts);
    if (! facts.presets.empty())
        menu.addSeparator();

    if (options.showConnectMenu || options.showDisconnectMenu)
    {
        menu.addSeparator();
        addConnectionMenus (isForTray ? menu : *menu.addSubMenu (facts.title), options, facts, names);
    }
    if (! names.webPages.empty())
        addNames (*menu.addSubMenu ("Web Config"), names.webPages, WindowCommand::webPages);
    if (options.showRescanItem)
    {
        menu.addSeparator();
        menu.addItem (BMenu ("Rescan MIDI devices", WindowCommand::rescanPorts));
    }
    addSettings (menu, options, facts);
    if (options.showLogItem && facts.hasLogText)
        menu.addItem (BMenu ("Log Messages", WindowCommand::openLog));
    if (isForTray && options.showExitItem)
    {
        menu.addSeparator();
        menu.addItem (BMenu ("Exit", WindowCommand::quit));
    }
    if (! menu.isEmpty() && menu[menu.size() - 1]->text == "-")
        menu.removeAt (menu.size() - 1);
}
