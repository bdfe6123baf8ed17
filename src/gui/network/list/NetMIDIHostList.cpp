#include "gui/network/list/NetMIDIHostList.h"

#include "foundation/ApplicationSettings.h"
#include "foundation/juce/JuceText.h"
#include "gui/network/details/AHMIDIDeviceDetails.h"
#include "gui/network/details/M2NetDeviceDetails.h"
#include "gui/network/details/RtpMidiDeviceDetails.h"
#include "gui/network/list/HiddenDevices.h"
#include "gui/network/list/HiddenDevicesPage.h"
#include "gui/network/list/NetMIDIHostEntry.h"
#include "gui/network/list/NetMIDIProviderDevices.h"
#include "gui/network/list/NetMIDIProviderQTMNP.h"
#include "gui/network/list/ProtocolChoice.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"
#include "gui/toolkit/rows/SubPanelPropertyComponent.h"
#include "gui/toolkit/stack/RootWindowController.h"
#include "gui/toolkit/widgets/MultilineLabel.h"
#include "netmidi/devices/PeerAlert.h"
#include "netmidi/mixer/AHMIDIFactory.h"
#include "netmidi/peers/NetworkProtocol.h"
#include "netmidi/settings/AddressAdvice.h"
#include "transports/netmidi2/M2NetClientFactory.h"
#include "transports/netmidi2/M2NetHostFactory.h"
#include "transports/rtpmidi/RtpMidiClientFactory.h"
#include "transports/rtpmidi/RtpMidiHostFactory.h"

#include <algorithm>
#include <utility>

using Families = NetMIDIProviderDevices::Families;

static Tr::NetMIDIFactoryBase::Devices collectMixers()
{
    auto mixers = Tr::AHMIDIFactory::getInstance()->getDevices();
    std::erase_if (mixers, [] (const auto& mixer) { return ! mixer->isAvailable() && ! mixer->isWanted(); });
    return mixers;
}

static std::vector<NetMIDIProviderDevices::Protocol> otherProtocols()
{
    return {
        { Tr::NetworkProtocol::midi2, "network_midi_logo_light.svg",
          [] {
              return Families{ Tr::M2NetClientFactory::getInstance(), Tr::M2NetHostFactory::getInstance() };
          },
          Tr::M2NetFactoryBase::collectDevices, NetMIDIProviderDevices::makePageOf<M2NetDeviceDetails> },
        { Tr::NetworkProtocol::rtpMidi, "rtpmidi_logo_light.svg",
          [] {
              return Families{ Tr::RtpMidiClientFactory::getInstance(),
                               Tr::RtpMidiHostFactory::getInstance() };
          },
          Tr::RtpMidiFactoryBase::collectDevices, NetMIDIProviderDevices::makePageOf<RtpMidiDeviceDetails> },
        { Tr::NetworkProtocol::mixers, "allenheath_logo_light.svg",
          [] { return Families{ Tr::AHMIDIFactory::getInstance() }; }, collectMixers,
          NetMIDIProviderDevices::makePageOf<AHMIDIDeviceDetails> }
    };
}

NetMIDIHostList::Providers NetMIDIHostList::createProviders()
{
    Providers created;
    created.push_back (std::make_unique<NetMIDIProviderQTMNP>());
    for (const auto& protocol : otherProtocols())
        created.push_back (std::make_unique<NetMIDIProviderDevices> (protocol));
    return created;
}

NetMIDIHostList::NetMIDIHostList (RootWindowController& pages, Providers protocols) :
    rootController (pages),
    providers (std::move (protocols)),
    advice (std::make_unique<MultilineLabel>())
{
    widthDrivenLayout = true;
    addChildComponent (*advice);
    fastBlinker.enable();
    slowBlinker.enable();
}

NetMIDIHostList::~NetMIDIHostList()
{
    stop();
}

void NetMIDIHostList::start()
{
    if (std::exchange (running, true))
        return;
    for (const auto& provider : providers)
        provider->run (*this);
    startTimer (1000);
    requestUpdate();
}

void NetMIDIHostList::stop()
{
    if (! std::exchange (running, false))
        return;
    for (const auto& provider : providers)
        provider->end();
    stopTimer();
    requestUpdate();
}

void NetMIDIHostList::refresh()
{
    if (! running)
        return;
    for (const auto& provider : providers)
        provider->rescan();
    requestUpdate();
}

// --- Headers and buttons ------------------------------------------------------------------------------

void NetMIDIHostList::addHeaderComponent (std::unique_ptr<juce::Component> header)
{
    addAndMakeVisible (*headers.emplace_back (std::move (header)));
    requestLayout();
}

SubPanelPropertyComponent* NetMIDIHostList::addLink (const juce::String& text, std::function<void()> onClick)
{
    auto row = std::make_unique<SubPanelPropertyComponent> (text, nullptr, 0);
    row->setListener (this);
    row->beginAtLeftEdge();
    row->setSize (getWidth(), row->getPreferredHeight());
    addAndMakeVisible (*row);
    requestLayout();
    return links.emplace_back (Link{ std::move (row), std::move (onClick) }).row.get();
}

void NetMIDIHostList::buttonPropertyClicked (TarvButtonPropertyComponent* row)
{
    for (const auto& link : links)
        if (link.row.get() == row)
            return link.onClick();
}

// The alerts above the devices have changed their height.
void NetMIDIHostList::childBoundsChanged (juce::Component*)
{
    if (! placing)
        requestLayout();
}

void NetMIDIHostList::visibilityChanged()
{
    if (isVisible())
        requestUpdate();
}

// --- The devices --------------------------------------------------------------------------------------

void NetMIDIHostList::entryAdded (NetMIDIHostEntry& entry)
{
    entries.push_back (&entry);
    requestUpdate();
}

void NetMIDIHostList::entryRemoved (NetMIDIHostEntry& entry)
{
    std::erase (entries, &entry);
    if (auto* parent = entry.getParentComponent())
        parent->removeChildComponent (&entry);
    requestUpdate();
}

void NetMIDIHostList::entryChanged (NetMIDIHostEntry&)
{
    requestUpdate();
}

void NetMIDIHostList::setEntryHidden (NetMIDIHostEntry& entry, bool isHidden)
{
    HiddenDevices::set (entry.getHiddenEntryKey(), isHidden);
    requestUpdate();
}

void NetMIDIHostList::setBlinking (juce::Component& component, ConnectionLook::Blink blink)
{
    const auto set = [&] (ComponentBlinker& blinker, bool isOn)
    { isOn ? blinker.addComponent (&component) : blinker.removeComponent (&component); };
    set (slowBlinker, blink == ConnectionLook::Blink::slow);
    set (fastBlinker, blink == ConnectionLook::Blink::fast);
}

const NetMIDIHostEntry* NetMIDIHostList::findEntry (const Tarv::BString& protocolId,
                                                    const Tarv::BString& name) const
{
    for (const auto* entry : entries)
        if (entry->getProvider().id == protocolId && entry->getName().equals (name, true))
            return entry;
    return nullptr;
}

bool NetMIDIHostList::showDetailsByName (const Tarv::BString& persistentId)
{
    for (auto* entry : entries)
        if (! persistentId.isEmpty() && ! entry->isDeleted()
            && entry->getPersistentId().equals (persistentId, true))
        {
            showDetails (*entry);
            return true;
        }
    return false;
}

void NetMIDIHostList::showDetails (NetMIDIHostEntry& entry)
{
    const auto id = Tarv::toJuce (Tr::PeerAlert::pageOf (entry.getPersistentId()));
    if (rootController.isTopSubWindow (id))
        return;
    // If the page is below others, it is closed here and opened again on top.
    rootController.removeSubWindow (rootController.findSubWindow (id));
    if (auto page = entry.createDetailsPanel())
        rootController.pushScrollablePanel (page.release());
}

void NetMIDIHostList::revealEntry (NetMIDIHostEntry& entry)
{
    entryToReveal = &entry;
    revealTime = juce::Time::getMillisecondCounter();
    requestUpdate();
}

void NetMIDIHostList::revealHeaders()
{
    headersToReveal = true;
    requestUpdate();
}

void NetMIDIHostList::requestUpdate()
{
    updatePending = true;
    triggerAsyncUpdate();
}

void NetMIDIHostList::handleAsyncUpdate()
{
    if (std::exchange (updatePending, false))
        updateEntries();
    SolidComponent::handleAsyncUpdate();
}

// Leaves rows that fade away as they are.
void NetMIDIHostList::updateEntries()
{
    std::stable_sort (entries.begin(), entries.end(),
                      [] (const auto* a, const auto* b) { return NetMIDIHostEntry::isBefore (*a, *b); });

    coverTwins();

    bool isAnyHidden = false;
    if (Tarv::ApplicationSettings::getExisting() != nullptr)
    {
        const auto hiddenKeys = HiddenDevices::getKeys();
        for (auto* entry : entries)
            if (! entry->isDeleted())
            {
                entry->setHidden (hiddenKeys.list.contains (entry->getHiddenEntryKey()));
                isAnyHidden |= entry->isHidden() && ! entry->isCovered();
            }
    }
    if (isAnyHidden && hiddenDevicesRow == nullptr)
        hiddenDevicesRow = addLink ("Hidden Devices", [this] { openHiddenDevices(); });
    if (hiddenDevicesRow != nullptr)
        hiddenDevicesRow->setVisible (isAnyHidden);

    advice->setText (findAdvice(), false);
    updateLayout();
    if (hiddenDevicesPage != nullptr)
        hiddenDevicesPage->updateLayout();
    if (auto* box = findParentComponentOfClass<juce::Viewport>();
        std::exchange (headersToReveal, false) && box != nullptr)
        box->setViewPosition (0, 0);
    scrollToEntry();
}

// A computer that shuts down withdraws its protocols one after the other. While its visible row fades away,
// its other idle rows stay covered. Otherwise each of them would appear for a moment.
void NetMIDIHostList::coverTwins()
{
    const auto isGoing = [this] (const Tr::PeerKey& peer)
    {
        return std::any_of (entries.begin(), entries.end(),
                            [&] (const auto* entry) {
                                return entry->isDeleted() && ! entry->isCovered() && entry->getPeer() == peer;
                            });
    };
    std::vector<NetMIDIHostEntry*> staying;
    std::vector<ProtocolRow> facts;
    for (auto* entry : entries)
        if (! entry->isDeleted())
        {
            staying.push_back (entry);
            facts.push_back (
                { entry->getProvider().id, entry->getPeer(), entry->isObsolete(), entry->isAway() });
        }
    const auto covered = findCoveredRows (facts, getPreferredProtocol);
    for (size_t i = 0; i < staying.size(); ++i)
    {
        const bool waits = staying[i]->isCovered() && facts[i].isIdle && isGoing (facts[i].peer);
        staying[i]->setProtocols (protocolsOf (facts, facts[i].peer), covered[i] || waits);
    }
}

// A missing address at the cable is told even if other computers are found over Wi-Fi. Otherwise a band would
// notice only on stage, without that Wi-Fi, that the cable doesn't work.
juce::String NetMIDIHostList::findAdvice() const
{
    const Tarv::BString wayToConnect =
        "press \"Connect to IP address...\", and type the address that this page shows on the other "
        "computer. If that fails, use a router of your own, or a cable.";
    const auto isShown = [] (const auto* entry) { return ! entry->isCovered() && ! entry->isHidden(); };
    const bool isAnyFound =
        std::any_of (entries.begin(), entries.end(),
                     [&] (const auto* entry) { return isShown (entry) && ! entry->isAway(); });
    // If other devices are found, a tablet or mixer that is absent is probably just off.
    const auto isMissed = [&] (const auto* entry)
    {
        return isShown (entry) && entry->isAway() && ! entry->isDeleted()
               && (! isAnyFound || entry->getProvider().id == Tr::NetworkProtocol::own);
    };
    auto text = Tr::AddressAdvice::getInstance()->getText();
    if (text.isEmpty() && std::none_of (entries.begin(), entries.end(), isShown))
        text = "No network devices found.\nStart Tarv Network on another computer in the same network, or "
               "switch a device on. It appears here by itself. If it doesn't, as in the Wi-Fi of many phones "
               "and venues, "
               + wayToConnect;
    if (text.isEmpty() && std::any_of (entries.begin(), entries.end(), isMissed))
        text = Tr::AddressAdvice::getInstance()->getTextAboutAbsentFriends (wayToConnect);
    return Tarv::toJuce (text);
}

void NetMIDIHostList::timerCallback()
{
    if (findAdvice() != advice->getText())
        requestUpdate();
}

void NetMIDIHostList::scrollToEntry()
{
    constexpr juce::uint32 moment = 1000; // in ms; an alert above the list may still move the row
    auto* box = findParentComponentOfClass<juce::Viewport>();
    if (box == nullptr || entryToReveal == nullptr || entryToReveal->getParentComponent() != this
        || ! entryToReveal->isVisible() || juce::Time::getMillisecondCounter() - revealTime > moment)
        return;
    const auto view = box->getViewArea();
    if (entryToReveal->getY() < view.getY())
        box->setViewPosition (0, entryToReveal->getY());
    else if (entryToReveal->getBottom() > view.getBottom())
        box->setViewPosition (0, entryToReveal->getBottom() - view.getHeight());
}

void NetMIDIHostList::openHiddenDevices()
{
    if (hiddenDevicesPage != nullptr)
        return;
    auto* page = new HiddenDevicesPage (*this);
    hiddenDevicesPage = page;
    rootController.pushScrollablePanel (page);
}

// --- Layout -------------------------------------------------------------------------------------------

// A row that fades away keeps its place.
void NetMIDIHostList::layoutContent()
{
    for (const auto& provider : providers)
        provider->checkConditions();

    const juce::ScopedValueSetter<bool> guard (placing, true);
    rows.begin();
    for (const auto& header : headers)
        rows.add (*header, TarvLookAndFeel::ringMargin);
    for (auto* entry : entries)
    {
        if (entry->isHidden())
        {
            if (entry->getParentComponent() == this)
                removeChildComponent (entry);
            continue;
        }
        if (! entry->isDeleted())
        {
            entry->setVisible (! entry->isCovered());
            addChildComponent (entry);
        }
        if (entry->getParentComponent() != this || entry->isCovered())
            continue;
        rows.add (*entry, TarvLookAndFeel::ringMargin);
    }
    for (const auto& link : links)
        if (link.row->isVisible())
            rows.add (*link.row, TarvLookAndFeel::ringMargin);
    const int bottom = rows.end();
    const int left = TarvLookAndFeel::ringMargin;
    advice->setVisible (! advice->isEmpty());
    advice->setBounds (left, bottom + 10, getWidth() - 2 * left, 0);
    advice->fitHeight();
    setSize (getWidth(), advice->isVisible() ? advice->getBottom() : bottom);
    scrollToEntry();
}
