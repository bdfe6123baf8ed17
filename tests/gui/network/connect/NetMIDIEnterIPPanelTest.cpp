// ctest: address-only
#include "gui/network/connect/NetMIDIEnterIPPanel.h"

#include "foundation/ApplicationSettings.h"
#include "gui/pages/PageWindow.h"
#include "gui/toolkit/boxes/BoxesOnScreen.h"
#include "gui/toolkit/boxes/DialogBoxW.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

using support::runUntil;

namespace Tr
{
namespace
{

class ConnectByAddress : public testing::Test
{
protected:
    ConnectByAddress()
    {
        Tarv::ApplicationSettings::getInstance();
        window.open (std::make_unique<NetMIDIEnterIPPanel>());
    }

    void tryAddress (const char* text)
    {
        ASSERT_TRUE (runUntil ([&] { return window.isStill(); }));
        auto* field =
            support::find<TarvTextEditor> (*window.controller.getTopSubWindow(), [] (TarvTextEditor& editor)
                                           { return ! editor.isReadOnly() && editor.isShowing(); });
        ASSERT_NE (field, nullptr);
        field->setText (text);
        window.click ("OK");
    }

    static bool hasHost (const char* text)
    {
        return NetMidiManagerImpl::getInstance()->getDirectory()->hasUnicastHost (
            Tarv::BNetAddress (Tarv::BString (text)));
    }

    PageWindow window;
};

} // namespace

TEST_F (ConnectByAddress, leavesNothingOfAnAttemptThatIsCancelled)
{
    tryAddress ("127.0.0.9:39999");
    ASSERT_TRUE (runUntil ([] { return hasHost ("127.0.0.9:39999"); }));
    EXPECT_EQ (window.button ("OK"), nullptr); // OK is disabled while the program waits for an answer.
    window.click ("Cancel");
    EXPECT_TRUE (runUntil ([&] { return window.controller.isEmpty() && ! hasHost ("127.0.0.9:39999"); }));
}

TEST_F (ConnectByAddress, keepsAHostThatWasThereBefore)
{
    auto* directory = NetMidiManagerImpl::getInstance()->getDirectory();
    const Tarv::BNetAddress host (Tarv::BString ("127.0.0.8:39999"));
    directory->addUnicastHost (host);
    tryAddress ("127.0.0.8:39999");
    // A box says that the host is known already.
    EXPECT_TRUE (runUntil ([] { return DialogBoxW::closeDialogs ("failedIP"); }));
    window.click ("Cancel");
    EXPECT_TRUE (runUntil ([&] { return window.controller.isEmpty() && window.isStill(); }));
    EXPECT_TRUE (directory->removeUnicastHost (host));
}

TEST_F (ConnectByAddress, returnsToTheFormAfterAWrongName)
{
    tryAddress ("no.such.host.invalid");
    EXPECT_TRUE (runUntil ([&] { return window.button ("OK") != nullptr; }));
    EXPECT_NE (dynamic_cast<TarvTextEditor*> (juce::Component::getCurrentlyFocusedComponent()), nullptr);
    window.keepPictures ("connect-by-ip");
}

TEST_F (ConnectByAddress, tellsWhatIsWrong)
{
    const std::pair<const char*, const char*> cases[] = {
        { "127.0.0.9:70000", "\"127.0.0.9:70000\" is no address: the highest port is 65535." },
        { "127.0.9:39999", "There is no computer \"127.0.9\". Check the name, or type the IP address." },
    };
    for (const auto& [typed, message] : cases)
    {
        tryAddress (typed);
        ASSERT_TRUE (support::waitForBox());
        EXPECT_EQ (support::messageOf (*support::frontBox()), message);
        EXPECT_TRUE (runUntil ([] { return DialogBoxW::closeDialogs ("failedIP"); }));
    }
}

} // namespace Tr
