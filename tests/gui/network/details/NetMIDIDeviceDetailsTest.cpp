// ctest: address-only
#include "gui/network/details/NetMIDIDeviceDetails.h"

#include "foundation/juce/JuceText.h"
#include "gui/network/DeviceListWindow.h"
#include "gui/network/details/AHMIDIDeviceDetails.h"
#include "gui/network/details/DeviceInfoTexts.h"
#include "gui/network/settings/PreferredProtocolRow.h"
#include "netmidi/devices/FakeNetFamily.h"
#include "netmidi/settings/NetworkSwitches.h"

using support::runUntil;

namespace
{

class DevicePage : public Tr::NetFixture
{
protected:
    template <typename Page = NetMIDIDeviceDetails>
    static NetMIDIProviderDevices::Protocol protocol (Tr::FakeNetFamily& shown, const char* id)
    {
        return { id, "rtpmidi_logo_light.svg", [&] { return NetMIDIProviderDevices::Families{ &shown }; },
                 [&] { return DeviceListWindow::devicesOf (shown); },
                 NetMIDIProviderDevices::makePageOf<Page> };
    }

    Tr::FakeNetFamily family;
    Tr::FakeNetFamily otherFamily{ false, "Other" };
    Tr::FakeNetFamily mixers{ false, "Mixers" };
    DeviceListWindow window{ { protocol (family, "rtpmidi"), protocol (otherFamily, "midi2net"),
                               protocol<AHMIDIDeviceDetails> (mixers, "tcpmidi") } };
};

} // namespace

TEST_F (DevicePage, followsTheConnectionAndActsOnIt)
{
    auto& device = family.report (true, "Bühne links", "192.168.1.20:5004", "A1B2");
    window.openRow();
    EXPECT_TRUE (window.isOpen ("500." + Tarv::toJuce (device.getPersistentId())));
    EXPECT_TRUE (window.shows (juce::CharPointer_UTF8 ("Bühne links")));
    EXPECT_TRUE (window.shows ("IP: 192.168.1.20"));
    EXPECT_TRUE (window.shows ("Product Instance ID: A1B2"));
    window.keepPictures ("device-idle");

    window.click ("Connect");
    window.click ("Disconnect");
    EXPECT_TRUE (runUntil ([&] { return ! device.isConnected(); }));

    device.invite();
    ASSERT_TRUE (runUntil ([&] { return window.button ("Reject") != nullptr; }));
    window.keepPictures ("device-waits");
    window.click ("Confirm");
    EXPECT_TRUE (runUntil ([&] { return device.isConnected(); }));

    // An alert's button opens the page in this way.
    window.controller.popSubWindow();
    ASSERT_TRUE (runUntil ([&] { return window.isStill() && window.page() == nullptr; }));
    EXPECT_FALSE (window.list->showDetailsByName ("nobody"));
    EXPECT_TRUE (window.list->showDetailsByName (device.getPersistentId()));
    EXPECT_TRUE (runUntil ([&] { return window.page() != nullptr; }));
}

// The user has a route from the device.
TEST_F (DevicePage, endsAConnectionWithoutReportingItsPortsAsMissing)
{
    manager.addFactory (&family);
    family.start();
    auto& device = family.report (true, "Desk", "192.168.1.20:5004");
    auto& aliases = *Tr::MIDIAliasManager::instance();
    auto* port = aliases.findAlias ("From Desk", Tr::MIDIAlias::input, true);
    Tr::MIDIDeviceRequester route;
    port->addRequester (&route);
    window.openRow();
    window.click ("Connect");
    EXPECT_TRUE (runUntil ([&] { return device.isConnected() && aliases.listUnassigned().empty(); }));
    window.click ("Disconnect");
    EXPECT_TRUE (runUntil ([&] { return port->getDevice().isEmpty(); }));
    EXPECT_TRUE (aliases.listUnassigned().empty());
    port->removeRequester (&route);
}

TEST_F (DevicePage, keepsWhatTheUserDecidesAboutAPeer)
{
    const auto desk = family.report (true, "Desk", "192.168.1.20:5004").getPeerKey();
    window.openRow();
    window.click ("Auto-accept incoming connections");
    EXPECT_TRUE (family.isAutoAccept (desk));
    window.click ("Refuse incoming connections");
    EXPECT_TRUE (family.isAutoReject (desk));
    EXPECT_FALSE (window.button ("Auto-accept incoming connections")->getToggleState());

    window.click ("Hide discovery notifications");
    EXPECT_TRUE (Tr::NetworkSwitches::isSilentNotification ("Desk"));
    window.click ("Hide discovery notifications");
    EXPECT_FALSE (Tr::NetworkSwitches::isSilentNotification ("Desk"));
}

// The peer has asked already, and doesn't ask again.
TEST_F (DevicePage, answersAPeerThatWaitsWhenTheUserDecidesForGood)
{
    auto& device = family.report (true, "Desk", "192.168.1.20:5004");
    window.openRow();
    for (const bool isAccepted : { true, false })
    {
        device.invite();
        ASSERT_TRUE (device.isAwaitingAcceptance());
        window.click (isAccepted ? "Auto-accept incoming connections" : "Refuse incoming connections");
        EXPECT_FALSE (device.isAwaitingAcceptance());
        EXPECT_EQ (device.isConnected(), isAccepted);
        device.endByUser();
        family.setAutoAccept (device.getPeerKey(), false);
    }
}

// Two peers have the same name. One has a session and is always accepted, the other one waits for the user.
TEST_F (DevicePage, isThatOfThePeerThatTheUserIsAskedAbout)
{
    auto& first = family.report (true, "Tablet", "192.168.1.20:5004", "a");
    first.establish();
    family.setAutoAccept (first.getPeerKey(), true);
    auto& second = family.report (true, "Tablet", "192.168.1.21:5004", "b");
    second.invite();
    EXPECT_TRUE (second.isAwaitingAcceptance());
    ASSERT_TRUE (runUntil ([&] { return window.list->getEntries().size() == 2; }));

    family.setConfirmAlertId ("Confirm");
    family.showIncomingConnectionAlert();
    const auto question = Tarv::Alerts::getInstance()->find ("Confirm");
    ASSERT_TRUE (question);
    EXPECT_EQ (question->text, "\"Tablet 2\" wants to connect.");
    const auto check = question->buttons[2].action;
    ASSERT_TRUE (check.startsWith ("show.500."));
    EXPECT_TRUE (window.list->showDetailsByName (check.substring (9)));
    ASSERT_TRUE (runUntil ([&] { return window.button ("Reject") != nullptr && window.isStill(); }));
    EXPECT_TRUE (window.shows ("Tablet 2"));
    window.keepPictures ("device-second-of-its-name");

    window.click ("Refuse incoming connections");
    EXPECT_EQ (settings.getString ("Fake", "AutoReject"), "[\"Tablet 2\"]");
    EXPECT_EQ (settings.getString ("Fake", "AutoAccept"), "[\"Tablet\"]");
}

TEST_F (DevicePage, closesAfterItsDeviceHasGone)
{
    auto& device = family.report (true, "Desk", "192.168.1.20:5004");
    window.openRow();
    device.markDeleted();
    ASSERT_TRUE (runUntil ([&] { return window.shows ("Unavailable"); }));
    EXPECT_EQ (window.button ("Connect"), nullptr);
    ASSERT_TRUE (runUntil ([&] { return window.list->getEntries().empty(); }));
    window.keepPictures ("device-gone");
    EXPECT_TRUE (runUntil ([&] { return window.controller.isEmpty(); }));
}

TEST_F (DevicePage, offersTheProtocolsOfADeviceThatSpeaksSeveral)
{
    family.protocol = "rtpmidi";
    auto& device = family.report (true, "Desk", "192.168.1.20:5004");
    auto& other = otherFamily.report (true, "Desk", "192.168.1.20:5004");
    const auto choose = [&] (const char* current, const char* choice, auto&& meanwhile)
    {
        auto* row = support::find<PreferredProtocolRow> (*window.page(), [] (auto&) { return true; });
        ASSERT_EQ (row->getName(), juce::String ("Preferred Protocol: ") + current);
        window.keepPictures (std::string ("device-protocol-") + choice);
        support::click (*row);
        ASSERT_TRUE (runUntil ([&] { return window.isOpen ("603") && window.isStill(); }));
        meanwhile();
        auto* button = support::find<TarvButtonPropertyComponent> (
            *window.controller.getTopSubWindow(), [&] (auto& each) { return each.getName() == choice; });
        ASSERT_NE (button, nullptr);
        support::click (*button);
    };
    const auto chosen = [&] { return settings.getString ("NetMIDI.PreferredProtocols", "Desk"); };

    window.openRow (2, 0);
    EXPECT_TRUE (window.shows ("Protocol: Network MIDI 2.0, RTP-MIDI"));
    choose ("Default (Tarv Network MIDI)", "RTP-MIDI", [] {});
    EXPECT_EQ (chosen(), "rtpmidi");
    // Now the device is represented by the row of the other protocol.
    EXPECT_TRUE (runUntil ([&] { return window.controller.isEmpty(); }));
    EXPECT_TRUE (window.list->getEntries()[0]->isCovered());

    window.openRow (2, 1);
    choose ("RTP-MIDI", "Default",
            [&]
            {
                device.markDeleted();
                other.markDeleted();
                EXPECT_TRUE (runUntil ([&] { return window.list->getEntries().empty(); }));
            });
    EXPECT_EQ (chosen(), "");
}

TEST_F (DevicePage, opensForAPeerThatWaitsAtASinglePort)
{
    settings.getSection ("MIDI.network")->setString ("PreferredProtocol", "rtpmidi");
    family.report (true, "Desk", "192.168.1.20:5004");
    auto& waiting = otherFamily.report (true, "Desk", "192.168.1.20:5004");
    waiting.attachedToLocalPort = true;
    waiting.invite();
    const auto row = [&] { return window.list->findEntry ("midi2net", "Desk"); };
    EXPECT_TRUE (runUntil (
        [&] { return row() != nullptr && row()->getProtocols().size() == 2 && ! row()->isCovered(); }));
    window.openRow (2, 0);
    window.click ("Confirm");
    EXPECT_TRUE (runUntil ([&] { return waiting.isConnected(); }));
}

TEST_F (DevicePage, showsTheWholeOfALongName)
{
    const char* const names[] = { "Синтезатор в большом зале филармонии, левая сторона сцены",
                                  "Orchestergrabenbeleuchtungssteuerungsgerätelautstärkeregler",
                                  "コンサートホール左側のステージピアノと予備の鍵盤、第二番" };
    for (int i = 0; i < 3; ++i)
    {
        auto& device = family.report (true, names[i], "[fe80::1234:5678:9abc:def0]:5004");
        window.openRow();
        const auto* title = dynamic_cast<juce::Label*> (window.findText (juce::String::fromUTF8 (names[i])));
        ASSERT_NE (title, nullptr);
        EXPECT_TRUE (PageWindow::isWhole (*title)) << names[i];
        window.keepPictures ("device-long-" + std::to_string (i));
        device.markDeleted();
        ASSERT_TRUE (
            runUntil ([&] { return window.controller.isEmpty() && window.list->getEntries().empty(); }));
    }
}

// The user prepares the evening at home.
TEST_F (DevicePage, keepsTryingToConnectToADeviceThatIsOff)
{
    auto& organ = family.addManual ("10.0.0.4", "Organ");
    organ.answer = Tr::FakeNetDevice::Answer::fails;
    window.openRow();
    window.click ("Connect");
    EXPECT_TRUE (runUntil ([&] { return window.button ("Forget") != nullptr; }));
}

TEST_F (DevicePage, renamesAMixer)
{
    auto& mixer = mixers.report (true, "SQ5", "192.168.1.30:51325");
    window.openRow();
    EXPECT_TRUE (window.shows ("Protocol: Allen & Heath TCP-MIDI"));
    EXPECT_EQ (window.button ("Refuse incoming connections"), nullptr);

    window.click ("Rename");
    EXPECT_TRUE (window.shows ("From then on, it is found only at its present IP address."));
    EXPECT_EQ (window.button ("Rename"), nullptr);
    window.keepPictures ("mixer-rename");
    window.field ("eUsername")->setText ("Stage");
    window.click ("Cancel");
    EXPECT_TRUE (runUntil ([&] { return window.button ("Rename") != nullptr; }));
    EXPECT_EQ (mixer.getVisibleName(), "SQ5");

    window.click ("Rename");
    EXPECT_EQ (window.field ("eUsername")->getText(), "SQ5");
    window.field ("eUsername")->setText (juce::CharPointer_UTF8 (" Bühne "));
    window.click ("OK");
    EXPECT_TRUE (runUntil ([&] { return window.shows (juce::CharPointer_UTF8 ("Bühne")); }));
    EXPECT_TRUE (mixer.manual);
    EXPECT_EQ (mixers.getDevices().size(), 1u);
    window.keepPictures ("mixer");

    auto* const rename = window.button ("Rename");
    window.click ("Rename");
    EXPECT_FALSE (window.shows ("From then on, it is found only at its present IP address."));
    auto* const ok = window.button ("OK");
    mixer.markDeleted();
    EXPECT_TRUE (runUntil ([&] { return window.shows ("Unavailable"); }));
    EXPECT_EQ (window.field ("eUsername"), nullptr);
    for (auto* pressed : { rename, ok }) // clicks that were on their way when the device went
        pressed->triggerClick();
    support::runMessages();
}

TEST (DeviceInfoTexts, tellAddressesAndNames)
{
    const auto textsOf = [] (std::vector<const char*> addresses, bool isManual, const char* shownName,
                             const char* name = "desk")
    {
        Tr::NetMIDIDeviceIdentity remote;
        remote.name = name;
        remote.displayName = shownName;
        for (const auto* address : addresses)
            remote.addresses.add (Tarv::BNetAddress (Tarv::BString (address), 5004));
        const DeviceInfoTexts texts (remote, isManual);
        return std::string ((texts.address + "|" + texts.more).c_str());
    };
    EXPECT_EQ (textsOf ({}, false, ""), "|");
    EXPECT_EQ (textsOf ({ "fe80::1" }, false, "Tablet", "[fe80::1]:35806"), "IP: fe80::1|");
    EXPECT_EQ (textsOf ({ "10.0.0.1" }, true, "desk"), "IP: 10.0.0.1 (manual IP)|");
    EXPECT_EQ (textsOf ({ "10.0.0.1", "10.0.0.1:5006" }, false, "desk"), "IP: 10.0.0.1|");
    EXPECT_EQ (textsOf ({ "10.0.0.1", "169.254.1.2", "10.0.0.1:5006" }, false, "Mixer"),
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
