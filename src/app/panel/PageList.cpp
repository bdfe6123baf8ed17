#include "app/panel/PageList.h"

#include "app/panel/WindowCommand.h"
#include "app/settings/TarvNetSettings.h"
#include "app/update/UpdateOnlinePanel.h"
#include "gui/network/connect/NetMIDIEnterIPPanel.h"
#include "gui/network/settings/DirectHostPanel.h"
#include "gui/pages/KSPlayerPanel.h"
#include "gui/pages/MIDIAliasPanel.h"
#include "gui/pages/MIDIRouterPanel.h"
#include "gui/pages/VirtualMIDIPanel.h"

#include <algorithm>

template <typename Page>
static std::unique_ptr<juce::Component> make()
{
    return std::make_unique<Page>();
}

const std::vector<PageEntry>& allPages()
{
    static const std::vector<PageEntry> pages = {
        { WindowCommand::portsPage, "Ports", "icon_midiport_light.svg", make<MIDIAliasPanel> },
        { WindowCommand::virtualPortsPage, "Virtual", "icon_virtualport_light.svg", make<VirtualMIDIPanel> },
        { WindowCommand::translatorPage, "Translator", "icon_translator_light.svg", make<KSPlayerPanel> },
        { WindowCommand::routerPage, "Router", "icon_router_light.svg", make<MIDIRouterPanel> },
        { WindowCommand::directPortsPage, "Direct Ports", "icon_directports_light.svg",
          make<DirectHostPanel> },
        { WindowCommand::settingsPage, nullptr, nullptr, make<TarvNetSettings> },
        { WindowCommand::updatesPage, nullptr, nullptr, make<UpdateOnlinePanel> },
        { WindowCommand::addressPage, nullptr, nullptr, make<NetMIDIEnterIPPanel> },
    };
    return pages;
}

const PageEntry* findPage (int id)
{
    const auto& pages = allPages();
    const auto found =
        std::find_if (pages.begin(), pages.end(), [id] (const PageEntry& page) { return page.id == id; });
    return found != pages.end() ? &*found : nullptr;
}
