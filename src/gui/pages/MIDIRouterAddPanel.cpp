#include "gui/pages/MIDIRouterAddPanel.h"

#include "foundation/ApplicationSettings.h"
#include "gui/toolkit/stack/RootWindowController.h"
#include "midi/routing/MIDIRouter.h"

#include <algorithm>

// With the advanced router, both lists offer inputs and outputs. A route can then begin at an output, and
// passes on what is sent there. It can also end at an input, as if the input had received the messages.
static int listFlags (bool forSources)
{
    auto* settings = Tarv::ApplicationSettings::getExisting();
    const bool bothDirections =
        settings != nullptr && settings->getSection ("MIDI.routes")->getBool ("AdvancedRouter", false);
    const int direction = forSources ? PortOrder::showInputs : PortOrder::showOutputs;
    return (bothDirections ? PortOrder::showInputs | PortOrder::showOutputs : direction)
           | (forSources ? PortOrder::sortInputsFirst : PortOrder::sortOutputsFirst) | PortOrder::showPorts
           | PortOrder::showAliases | MIDIListPanel::directionPrefix;
}

// Leaves out ports that are neither present nor needed nor expected.
static bool isOffered (const PortFacts& port)
{
    if (port.isRequested())
        return true;
    const bool isAbsent = port.isKnown && ! port.isPresent;
    return port.isExpected || port.isDeviceExpected
           || (! port.device.isEmpty() && (! isAbsent || port.state == Tr::MidiManager::missingRequested));
}

MIDIRouterAddPanel::MIDIRouterAddPanel (MIDIRouterAddPanelListener& pageListener,
                                        Tr::MIDIRoute* editedRoute) :
    SubWindowContent ("MIDI Router Add Panel"),
    listener (pageListener),
    route (editedRoute),
    topBar (route != nullptr ? "Edit Route" : "Add Route", this),
    sources (listFlags (true)),
    destinations (listFlags (false))
{
    setComponentID ("506");
    topBar.showButton (TopBarPanel::backButton, "Cancel");
    topBar.showButton (TopBarPanel::rightButton, route != nullptr ? "Done" : "Add");
    topBar.showSeparatorLine();
    for (auto* label : { &sourceLabel, &destinationLabel })
    {
        label->setJustificationType (juce::Justification::centred);
        label->setFont (label->getFont().boldened());
    }
    arrow.setImageName ("router_arrow_light.svg");
    for (auto* child : std::initializer_list<juce::Component*>{ &topBar, &sourceLabel, &destinationLabel,
                                                                &arrow, &lineBelowLabels, &lineBetweenLists,
                                                                &sources, &destinations })
        addAndMakeVisible (child);

    for (auto* list : { &sources, &destinations })
    {
        list->setFilter (isOffered);
        list->addListener (this);
    }
    if (route != nullptr)
    {
        sources.selectEntry (route->getFrom());
        destinations.selectEntry (route->getTo());
    }
    updateApplyButton();
}

MIDIRouterAddPanel::~MIDIRouterAddPanel()
{
    topBar.removeListener (this);
}

void MIDIRouterAddPanel::subWindowShown()
{
    sources.scrollToSelection();
    destinations.scrollToSelection();
}

void MIDIRouterAddPanel::rootWindowControllerChanged()
{
    getRootWindowController()->topBarCreated (this, &topBar);
}

void MIDIRouterAddPanel::updateApplyButton()
{
    topBar.ensureButton (TopBarPanel::rightButton)
        ->setEnabled (sources.getSelectedEntry() != nullptr && destinations.getSelectedEntry() != nullptr);
}

void MIDIRouterAddPanel::topBarButtonClicked (int index, juce::Button*)
{
    if (index == TopBarPanel::backButton)
        listener.addPanelClosed();
    else if (index == TopBarPanel::rightButton)
        apply();
}

void MIDIRouterAddPanel::apply()
{
    auto& router = *Tr::MIDIRouter::instance();
    auto* from = sources.getSelectedEntry();
    auto* to = destinations.getSelectedEntry();
    // Alerts leave out the ports of a device that the user has disconnected. Now the user needs it again.
    for (auto* port : { from, to })
        port->setFlag (Tr::MIDIAlias::dismissed, false);
    Tr::MIDIAliasManager::instance()->requestsChanged();
    const bool isOn = route == nullptr || ! route->hasFlag (Tr::MIDIRoute::disabled);
    auto* result = router.getRoute (route != nullptr ? router.changeRoute (route, from, to)
                                                     : router.addRoute (from, to));
    if (result != nullptr && isOn) // the user may have switched off an equal route before
        result->setFlag (Tr::MIDIRoute::disabled, false);
    if (route != nullptr)
        listener.routeChanged (result);
    else
        listener.routeAdded (result);
}

void MIDIRouterAddPanel::layoutContent()
{
    const int width = getWidth();
    topBar.setBounds (0, TopBarPanel::top, width, topBar.getHeight());
    const int top = topBar.getBottom();
    sourceLabel.setBounds (10, top, (width - 50) / 2, 30);
    arrow.setBounds (sourceLabel.getRight(), top, 30, 30);
    destinationLabel.setBounds (arrow.getRight(), top, width - 10 - arrow.getRight(), 30);
    lineBelowLabels.setBounds (10, top + 30, width - 20, 1);

    const int listTop = top + 31;
    const int listHeight = std::max (0, getHeight() - listTop);
    const int listWidth = (width - 28) / 2;
    sources.setBounds (10, listTop, listWidth, listHeight);
    destinations.setBounds (listWidth + 18, listTop, width - listWidth - 28, listHeight);
    lineBetweenLists.setBounds (width / 2, listTop, 1, listHeight);
}
