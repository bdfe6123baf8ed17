#include "app/panel/PageList.h"

#include "app/settings/TarvNetSettings.h"
#include "app/update/UpdateOnlinePanel.h"
#include "gui/network/DirectHostPanel.h"
#include "gui/network/NetMIDIEnterIPPanel.h"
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
        { 530, "Ports", "icon_midiport_light.svg", make<MIDIAliasPanel> },
        { 510, "Virtual", "icon_virtualport_light.svg", make<VirtualMIDIPanel> },
        { 515, "Translator", "icon_translator_light.svg", make<KSPlayerPanel> },
        { 505, "Router", "icon_router_light.svg", make<MIDIRouterPanel> },
        { 520, "Direct Ports", "icon_directports_light.svg", make<DirectHostPanel> },
        { 600, nullptr, nullptr, make<TarvNetSettings> },
        { 606, nullptr, nullptr, make<UpdateOnlinePanel> },
        { 535, nullptr, nullptr, make<NetMIDIEnterIPPanel> },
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
