// ctest: address-only
#include "gui/network/NetMIDIDeviceDetails.h"

#include "foundation/JuceText.h"
#include "gui/network/DeviceInfoTexts.h"
#include "gui/network/NetMIDIHostEntry.h"
#include "gui/network/NetMIDIHostList.h"
#include "gui/network/NetMIDIProviderDevices.h"
#include "gui/network/PreferredProtocolRow.h"
#include "gui/pages/PageWindow.h"
#include "gui/toolkit/panels/TarvVerticalScrollbox.h"
#include "netmidi/FakeNetFamily.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

using support::runUntil;
using Tr::FakeNetDevice;

namespace
{

class DevicePage : public Tr::NetFixture
{
protected:
    DevicePage()
    {
        Tarv::ApplicationSettings::getInstance()->removeSection ("NetMIDI.HostList");
        window = std::make_unique<PageWindow>();
        NetMIDIHostList::Providers providers;
        providers.push_back (makeProvider (family, "rtpmidi"));
        providers.push_back (makeProvider (otherFamily, "midi2net"));
        auto owner = std::make_unique<NetMIDIHostList> (window->controller, std::move (providers));
        list = owner.get();
        box = std::make_unique<TarvVerticalScrollbox> (std::move (owner));
        window->main.addAndMakeVisible (*box);
        box->setBounds (window->main.getLocalBounds());
        list->start();
    }

    ~DevicePage() override
    {
        list->stop();
        window->controller.closeAll();
        box = nullptr;
        window = nullptr;
        delete Tr::NetMidiManagerImpl::getExisting();
    }

    static std::unique_ptr<NetMIDIHostEntryProvider> makeProvider (Tr::FakeNetFamily& shown, const char* id)
    {
        return std::make_unique<NetMIDIProviderDevices> (NetMIDIProviderDevices::Protocol{
            id, "rtpmidi_logo_light.svg", [&] { return NetMIDIProviderDevices::Families{ &shown }; },
            [&]
            {
                auto devices = shown.getDevices();
                std::erase_if (devices, [] (const auto& device) { return device->deleted.load(); });
                return devices;
            } });
    }

    // Clicks on a row, once there are as many as expected.
    void open (size_t rows = 1, size_t index = 0)
    {
        ASSERT_TRUE (runUntil ([&] { return list->getEntries().size() == rows && window->isStill(); }));
        support::runMessages();
        support::click (*list->getEntries()[index]);
        ASSERT_TRUE (runUntil ([&] { return page() != nullptr && window->isStill(); }));
    }

    juce::Component* page()
    {
        auto* top = window->controller.getTopSubWindow();
        return top == nullptr ? nullptr
                              : support::find<NetMIDIDeviceDetails> (*top, [] (auto&) { return true; });
    }

    bool shows (const juce::String& text)
    {
        return page() != nullptr
               && support::find<juce::Component> (
                      *page(),
                      [&] (juce::Component& part)
                      {
                          const auto* label = dynamic_cast<juce::Label*> (&part);
                          const auto* lines = dynamic_cast<juce::TextEditor*> (&part);
                          return part.isVisible()
                                 && ((label != nullptr && label->getText() == text)
                                     || (lines != nullptr && lines->getText().contains (text)));
                      })
                      != nullptr;
    }

    Tr::FakeNetFamily family;
    Tr::FakeNetFamily otherFamily{ Tr::FakeNetFamily::byNameOrAddress, "Other" };
    std::unique_ptr<PageWindow> window;
    std::unique_ptr<TarvVerticalScrollbox> box;
    NetMIDIHostList* list;
};

} // namespace

TEST_F (DevicePage, followsTheConnectionAndActsOnIt)
{
    auto& device = family.report (true, "Bühne links", "192.168.1.20:5004", "A1B2");
    open();
    EXPECT_TRUE (window->isOpen ("500." + Tarv::toJuce (device.getPersistentId())));
    EXPECT_TRUE (shows (juce::CharPointer_UTF8 ("Bühne links")));
    EXPECT_TRUE (shows ("IP: 192.168.1.20"));
    EXPECT_TRUE (shows ("Product Instance ID: A1B2"));
    window->keepPictures ("device-idle");

    window->click ("Connect");
    window->click ("Disconnect");
    EXPECT_TRUE (runUntil ([&] { return ! device.isConnected(); }));

    device.invite();
    ASSERT_TRUE (runUntil ([&] { return window->button ("Reject") != nullptr; }));
    window->keepPictures ("device-waits");
    window->click ("Confirm");
    EXPECT_TRUE (runUntil ([&] { return device.isConnected(); }));

    // As the button of an alert does.
    window->controller.popSubWindow();
    ASSERT_TRUE (runUntil ([&] { return window->isStill() && page() == nullptr; }));
    EXPECT_FALSE (list->showDetailsByName ("nobody"));
    EXPECT_TRUE (list->showDetailsByName (device.getPersistentId()));
    EXPECT_TRUE (runUntil ([&] { return page() != nullptr; }));
}

TEST_F (DevicePage, keepsWhatTheUserDecidesAboutAPeer)
{
    family.report (true, "Desk", "192.168.1.20:5004");
    open();
    window->click ("Auto-accept incoming connections");
    EXPECT_TRUE (family.isAutoAccept ("Desk"));
    window->click ("Refuse incoming connections");
    EXPECT_TRUE (family.isAutoReject ("Desk"));
    EXPECT_FALSE (window->button ("Auto-accept incoming connections")->getToggleState());

    window->click ("Hide discovery notifications");
    EXPECT_TRUE (Tr::NetMidiManagerImpl::isSilentNotification ("Desk"));
    window->click ("Hide discovery notifications");
    EXPECT_FALSE (Tr::NetMidiManagerImpl::isSilentNotification ("Desk"));
}

TEST_F (DevicePage, closesAfterItsDeviceHasGone)
{
    auto& device = family.report (true, "Desk", "192.168.1.20:5004");
    open();
    device.markDeleted();
    ASSERT_TRUE (runUntil ([&] { return shows ("Unavailable"); }));
    EXPECT_EQ (window->button ("Connect"), nullptr);
    ASSERT_TRUE (runUntil ([&] { return list->getEntries().empty(); }));
    window->keepPictures ("device-gone");
    EXPECT_TRUE (runUntil ([&] { return window->controller.isEmpty(); }));
}

TEST_F (DevicePage, offersTheProtocolsOfADeviceThatSpeaksSeveral)
{
    auto& device = family.report (true, "Desk", "192.168.1.20:5004");
    auto& other = otherFamily.report (true, "Desk", "192.168.1.20:5004");
    const auto choose = [&] (const char* current, const char* choice, auto&& meanwhile)
    {
        auto* row = support::find<PreferredProtocolRow> (*page(), [] (auto&) { return true; });
        ASSERT_EQ (row->getName(), juce::String ("Preferred Protocol: ") + current);
        window->keepPictures (std::string ("device-protocol-") + choice);
        support::click (*row);
        ASSERT_TRUE (runUntil ([&] { return window->isOpen ("603") && window->isStill(); }));
        meanwhile();
        auto* button = support::find<TarvButtonPropertyComponent> (
            *window->controller.getTopSubWindow(), [&] (auto& each) { return each.getName() == choice; });
        ASSERT_NE (button, nullptr);
        support::click (*button);
    };
    const auto chosen = [&] { return settings.getString ("NetMIDI.PreferredProtocols", "Desk"); };

    open (2, 0);
    choose ("Default (Tarv Network MIDI)", "RTP-MIDI", [] {});
    EXPECT_EQ (chosen(), "rtpmidi");
    EXPECT_TRUE (runUntil ([&] { return window->controller.isEmpty(); })); // The other row stands for it.
    EXPECT_TRUE (list->getEntries()[0]->isCovered());

    open (2, 1);
    choose ("RTP-MIDI", "Default",
            [&]
            {
                device.markDeleted();
                other.markDeleted();
                EXPECT_TRUE (runUntil ([&] { return list->getEntries().empty(); }));
            });
    EXPECT_EQ (chosen(), "");
}

TEST_F (DevicePage, showsTheWholeOfALongName)
{
    family.report (true, "Синтезатор в большом зале филармонии, левая сторона сцены",
                   "[fe80::1234:5678:9abc:def0]:5004");
    open();
    window->keepPictures ("device-long");
}

TEST (DeviceInfoTexts, tellAddressesAndNames)
{
    const auto textsOf = [] (std::vector<const char*> addresses, bool isManual, const char* shownName)
    {
        Tr::NetMIDIDeviceIdentity remote;
        remote.name = "desk";
        remote.displayName = shownName;
        for (const auto* address : addresses)
            remote.addresses.add (Tarv::BNetAddress (Tarv::BString (address), 5004));
        const DeviceInfoTexts texts (remote, isManual);
        return std::string ((texts.address + "|" + texts.more).c_str());
    };
    EXPECT_EQ (textsOf ({}, false, ""), "|");
    EXPECT_EQ (textsOf ({ "10.0.0.1" }, true, "desk"), "IP: 10.0.0.1 (manual IP)|");
    EXPECT_EQ (textsOf ({ "10.0.0.1", "169.254.1.2" }, false, "Mixer"),
               "IP: 10.0.0.1 (default)|Discovery Name: desk\n\nAll IP addresses:\n - 10.0.0.1\n"
               " - 169.254.1.2 (link-local)\n");
}

TEST (LabelCopyMenu, copiesTheValue)
{
    EXPECT_EQ (LabelCopyMenu::textToCopy ("Address: 192.168.1.20 (wired)", LabelCopyMenu::valueOnly),
               "192.168.1.20");
    EXPECT_EQ (LabelCopyMenu::textToCopy ("IP: fe80::1%4", LabelCopyMenu::valueOnly), "fe80::1%4");
    EXPECT_EQ (LabelCopyMenu::textToCopy ("Name: a (b)", LabelCopyMenu::wholeText), "Name: a (b)");
}
