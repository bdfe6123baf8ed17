#include "gui/network/settings/AddExcludedNetworkPanel.h"

#include "foundation/juce/JuceText.h"
#include "foundation/net/LocalInterfaces.h"
#include "gui/network/settings/NetMidiServerSettingsContent.h"
#include "gui/toolkit/rows/SectionsPanel.h"
#include "gui/toolkit/rows/TarvTextPropertyComponent.h"

AddExcludedNetworkPanel::AddExcludedNetworkPanel (NetMidiServerSettingsContent& settingsPage,
                                                  const juce::StringArray& networks,
                                                  const juce::StringArray& excluded) :
    ToolbarSubWindowContent (std::make_unique<SectionsPanel>(), "Exclude Network"),
    page (&settingsPage),
    localNetworks (networks),
    excludedNetworks (excluded)
{
    setContentInsets (SectionsPanel::getPageInsets());
}

AddExcludedNetworkPanel::~AddExcludedNetworkPanel() = default;

juce::StringArray AddExcludedNetworkPanel::findNetworks()
{
    Tarv::BList<Tarv::BNetAddress> broadcasts;
    Tarv::getInterfaceList (broadcasts);
    juce::StringArray networks;
    for (const auto& address : broadcasts)
        networks.addIfNotAlreadyThere (Tarv::toJuce (address.toNumericString()));
    return networks;
}

void AddExcludedNetworkPanel::createTopBar()
{
    ToolbarSubWindowContent::createTopBar();
    getTopBar()->showButton (TopBarPanel::backButton, "Cancel");

    juce::Array<juce::PropertyComponent*> rows;
    for (const auto& network : localNetworks)
    {
        auto* row = new TarvButtonPropertyComponent (30, 0, network, this);
        row->setEnabled (! excludedNetworks.contains (network));
        rows.add (row);
    }
    if (rows.isEmpty())
        rows.add (new TarvTextPropertyComponent (26, 0, "(no networks found)"));
    if (auto* panel = dynamic_cast<juce::PropertyPanel*> (getContent()))
        panel->addProperties (rows);
}

void AddExcludedNetworkPanel::buttonPropertyClicked (TarvButtonPropertyComponent* row)
{
    if (page != nullptr)
        page->networkChosen (row->getName());
    setVisible (false);
}
