// ctest: address-only
#include "gui/network/details/M2NetDeviceDetails.h"

#include "gui/network/DeviceListWindow.h"
#include "transports/netmidi2/M2NetFixture.h"

using support::runUntil;

namespace Tr
{
namespace
{

class SessionPage : public M2NetFixture
{
protected:
    SessionPage()
    {
        clients.authentication.setPasswordAuthEnabled (true);
        clients.authentication.setUserAuthEnabled (true);
    }

    bool shows (const juce::String& sentence)
    {
        return runUntil ([&] { return window.isStill() && window.shows (sentence); });
    }

    void answer (const char* password)
    {
        ASSERT_TRUE (runUntil ([&] { return window.field ("ePassword") != nullptr; }));
        window.field ("ePassword")->setText (password);
        window.click ("OK");
    }

    // Refreshes the page, as events of other devices do.
    void disturb()
    {
        for (int i = 0; i < 10; ++i)
        {
            window.list->refresh();
            support::runMessages();
        }
    }

    NetMIDIFactoryBase::Device shown;
    DeviceListWindow window{ { NetMIDIProviderDevices::Protocol{
        "midi2net", "network_midi_logo_light.svg",
        [this] { return NetMIDIProviderDevices::Families{ &clients }; },
        [this]
        { return shown == nullptr ? NetMIDIFactoryBase::Devices{} : NetMIDIFactoryBase::Devices{ shown }; },
        NetMIDIProviderDevices::makePageOf<M2NetDeviceDetails> } } };
};

} // namespace

TEST_F (SessionPage, asksUntilThePasswordIsRight)
{
    hosts.authentication.setPassword ("secret");
    auto& client = addClient();
    shown = sessions.back();
    client.connect();
    wire.run (100);
    window.list->refresh();
    support::runMessages();
    auto* button = support::find<juce::Button> (*window.list, [] (juce::Button& candidate)
                                                { return candidate.getButtonText() == "Password"; });
    ASSERT_NE (button, nullptr);
    support::click (*button);
    ASSERT_TRUE (shows ("This device wants its password:"));
    EXPECT_EQ (window.field ("eUsername"), nullptr);
    window.keepPictures ("password");

    answer ("wrong");
    wire.run (2000);
    ASSERT_TRUE (shows ("The last password was wrong."));
    answer ("wrong again");
    wire.run (2000);
    ASSERT_TRUE (shows ("The last password was wrong (attempt 2)."));
    window.keepPictures ("password-wrong");

    window.type ("se"); // replaces the old password
    disturb();
    // A fast user types before the page has settled.
    dynamic_cast<M2NetDeviceDetails&> (*window.page()).subWindowSettled();
    window.type ("c");
    EXPECT_EQ (window.field ("ePassword")->getText(), "sec");
    window.field ("ePassword")->setText ("");
    disturb();
    EXPECT_EQ (window.field ("ePassword")->getText(), "");

    answer ("secret");
    wire.run (2000);
    EXPECT_TRUE (client.isConnected());
    EXPECT_TRUE (runUntil ([&] { return window.field ("ePassword") == nullptr; }));
    EXPECT_TRUE (shows ("Lost UMP packets: 0"));
    window.keepPictures ("session");
}

TEST_F (SessionPage, asksForTheUserToo)
{
    hosts.authentication.addUser ({ "Anna", "secret" });
    hosts.authentication.setUserAuthEnabled (true);
    auto& client = addClient();
    shown = sessions.back();
    window.list->refresh();
    window.openRow();
    client.connect();
    wire.run (100);
    ASSERT_TRUE (runUntil ([&] { return window.field ("eUsername") != nullptr; }));
    window.field ("eUsername")->setText ("Eve");
    answer ("secret");
    wire.run (2000);
    ASSERT_TRUE (shows ("The last username was wrong."));
    window.keepPictures ("user-wrong");
    window.field ("eUsername")->setText (" Anna ");
    answer ("secret");
    wire.run (2000);
    EXPECT_TRUE (client.isConnected());

    client.disconnect (false, NetMIDIDeviceBase::userDisconnected, {});
    clients.authentication.clearSettings();
    wire.run (2000);
    client.connect();
    wire.run (100);
    window.click ("Cancel");
    wire.run (2000);
    EXPECT_TRUE (runUntil ([&] { return window.field ("eUsername") == nullptr; }));
    EXPECT_EQ (client.getState(), M2NetDevice::Idle);
}

TEST_F (SessionPage, measuresTheLatencyWhileItIsOpen)
{
    addClient();
    auto& first = *sessions.back();
    auto& second = addClient();
    for (const auto& device : sessions)
        device->present = true;
    shown = sessions.front();
    window.list->refresh();
    window.openRow();

    const auto measures = [&] (const WiredClient& client) { return client.getSessionInfo().isProbing; };
    ASSERT_TRUE (shows ("Click here to measure latency"));
    support::click (*window.findText ("Click here to measure latency"),
                    juce::ModifierKeys::rightButtonModifier);
    EXPECT_FALSE (measures (first));
    juce::PopupMenu::dismissAllActiveMenus();
    support::runMessages();
    support::click (*window.findText ("Click here to measure latency"));
    EXPECT_TRUE (shows ("Average Latency: waiting for ping reply..."));
    wire.run (1000);
    EXPECT_TRUE (runUntil (
        [&]
        { return window.shows ("Average Latency: 0.500ms") || window.shows ("Average Latency: 1.000ms"); }));

    shown = sessions.back(); // another object for the same peer
    window.list->refresh();
    EXPECT_TRUE (measures (second) && ! measures (first));
    window.controller.popSubWindow();
    EXPECT_TRUE (runUntil ([&] { return ! measures (second); }));
}

} // namespace Tr
