// ctest: address-only
#include "gui/network/M2NetPasswordPage.h"

#include "gui/network/M2NetDeviceEntry.h"
#include "gui/network/NetMIDIHostList.h"
#include "gui/network/NetMIDIProviderDevices.h"
#include "gui/pages/PageWindow.h"
#include "transports/netmidi2/M2NetFixture.h"

using support::runUntil;

namespace Tr
{
namespace
{

class PasswordPage : public M2NetFixture
{
protected:
    PasswordPage()
    {
        clients.authentication.setPasswordAuthEnabled (true);
        clients.authentication.setUserAuthEnabled (true);
    }

    void openFor (WiredClient& session)
    {
        client = &session;
        client->connect();
        wire.run (100);
        window.open (std::make_unique<M2NetPasswordPage> (sessions.back(), [] {}));
    }

    juce::TextEditor* field (const juce::String& name)
    {
        auto* top = window.controller.getTopSubWindow();
        return top == nullptr ? nullptr
                              : support::find<juce::TextEditor> (
                                  *top, [&] (juce::TextEditor& editor)
                                  { return editor.getName() == name && editor.isShowing(); });
    }

    bool shows (const juce::String& sentence)
    {
        return runUntil (
            [&]
            {
                auto* top = window.controller.getTopSubWindow();
                return top != nullptr && window.isStill()
                       && support::find<juce::TextEditor> (
                              *top, [&] (juce::TextEditor& editor)
                              { return editor.isShowing() && editor.getText() == sentence; })
                              != nullptr;
            });
    }

    void answer (const char* password)
    {
        ASSERT_TRUE (runUntil ([&] { return field ("ePassword") != nullptr; }));
        field ("ePassword")->setText (password);
        window.click ("OK");
    }

    WiredClient* client = nullptr;
    PageWindow window;
};

} // namespace

TEST_F (PasswordPage, comesBackUntilThePasswordIsRight)
{
    hosts.authentication.setPassword ("secret");
    openFor (addClient());
    ASSERT_TRUE (shows ("Enter authentication credentials:"));
    EXPECT_EQ (field ("eUsername"), nullptr);

    answer ("wrong");
    ASSERT_TRUE (runUntil ([&] { return field ("ePassword") == nullptr; })); // The host decides.
    window.keepPictures ("password-sent");
    wire.run (2000);
    EXPECT_TRUE (shows ("Your previously provided password is invalid."));
    answer ("wrong again");
    wire.run (2000);
    EXPECT_TRUE (shows ("Your previously provided password is invalid (attempt 2)."));
    window.keepPictures ("password-wrong");

    answer ("secret");
    wire.run (2000);
    EXPECT_TRUE (client->isConnected());
    EXPECT_TRUE (runUntil ([&] { return window.controller.isEmpty(); }));
}

TEST_F (PasswordPage, asksForTheUserToo)
{
    hosts.authentication.addUser ({ "Anna", "secret" });
    hosts.authentication.setUserAuthEnabled (true);
    openFor (addClient());
    ASSERT_TRUE (runUntil ([&] { return field ("eUsername") != nullptr; }));
    field ("eUsername")->setText ("Eve");
    answer ("secret");
    wire.run (2000);
    EXPECT_TRUE (shows ("Your previously provided username is invalid."));
    window.keepPictures ("user-wrong");
    field ("eUsername")->setText (" Anna ");
    answer ("secret");
    wire.run (2000);
    EXPECT_TRUE (client->isConnected());
}

TEST_F (PasswordPage, opensFromTheRowAndEndsTheConnectionWithCancel)
{
    hosts.authentication.setPassword ("secret");
    client = &addClient();
    client->connect();
    wire.run (100);

    NetMIDIHostList::Providers providers;
    providers.push_back (std::make_unique<NetMIDIProviderDevices> (
        NetMIDIProviderDevices::Protocol{ "midi2net", "network_midi_logo_light.svg",
                                          [this] { return NetMIDIProviderDevices::Families{ &clients }; },
                                          [this] { return NetMIDIFactoryBase::Devices{ sessions.back() }; },
                                          NetMIDIProviderDevices::makeRow<M2NetDeviceEntry> }));
    NetMIDIHostList list (window.controller, std::move (providers));
    window.main.addAndMakeVisible (list);
    list.setBounds (window.main.getLocalBounds());
    list.start();
    support::runMessages();

    auto* button = support::find<juce::Button> (list, [] (juce::Button& candidate)
                                                { return candidate.getButtonText() == "Password"; });
    ASSERT_NE (button, nullptr);
    support::click (*button);
    ASSERT_TRUE (shows ("Enter authentication credentials:"));
    window.click ("Cancel");
    EXPECT_TRUE (runUntil (
        [&]
        {
            wire.run (10);
            return window.controller.isEmpty() && window.isStill();
        }));
    EXPECT_EQ (client->getState(), M2NetDevice::Idle);
}

} // namespace Tr
