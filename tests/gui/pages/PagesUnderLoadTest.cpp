// ctest: prompt address-only timeout=240
#include "foundation/ApplicationSettings.h"
#include "gui/pages/MIDIAliasPanel.h"
#include "gui/pages/MIDIRouterPanel.h"
#include "gui/pages/PageWindow.h"
#include "gui/pages/VirtualMIDIPanel.h"
#include "midi/virtual/VirtualPortsFixture.h"
#include "support/LongTest.h"

#include <atomic>
#include <chrono>
#include <random>
#include <thread>

using std::chrono::steady_clock;
using support::runUntil;

namespace Tr
{

class PagesUnderLoad : public VirtualPortsFixture
{
protected:
    PagesUnderLoad()
    {
        Tarv::ApplicationSettings::getInstance()->getSection ("MIDI.ports")->setBool ("ShowAll", true);
    }

    // Adds and removes ports and routes at random. There are about 200 ports and up to 300 routes.
    void change (std::mt19937& random)
    {
        const auto pick = [&] (unsigned count) { return static_cast<int> (random() % count); };
        const auto name = [&] { return "Port " + std::to_string (pick (100)); };
        const auto port = name();
        family.unplug (pick (2) == 0, port);
        family.plug (pick (2) == 0, port + (pick (3) == 0 ? " new" : ""));
        manager.refreshDeviceList();
        if (pick (2) == 0)
            factory.addPortPair (name(), false);
        else
            factory.removePortByName (name());
        connect (in (name().c_str()), out (name().c_str()));
        while (router().countActiveRoutes() > 300)
            if (auto* route = router().getRoute (pick (static_cast<unsigned> (router().count()))))
                route->remove();
    }
};

TEST_F (PagesUnderLoad, openEditAndCloseWithoutWaiting)
{
    const auto end = steady_clock::now() + std::chrono::seconds (support::isLongTest ? 60 : 3);
    std::atomic<bool> isEnding{ false };
    std::thread changing (
        [&]
        {
            std::mt19937 random (1);
            while (! isEnding)
                change (random);
        });

    PageWindow window;
    auto longest = steady_clock::duration::zero();
    const auto turn = [&]
    {
        const auto start = steady_clock::now();
        support::runMessages();
        longest = std::max (longest, steady_clock::now() - start);
    };
    const auto press = [&] (const char* text)
    {
        if (auto* button = window.button (text))
            button->triggerClick();
        turn();
    };
    for (int i = 0; steady_clock::now() < end; ++i)
    {
        if (i % 3 == 0)
            window.open (std::make_unique<MIDIAliasPanel>());
        else if (i % 3 == 1)
            window.open (std::make_unique<MIDIRouterPanel>());
        else
            window.open (std::make_unique<VirtualMIDIPanel>());
        // Gives the page time to slide in. isStill() would never be true, because there are always rows that
        // fade.
        const auto opened = steady_clock::now();
        runUntil ([&] { return steady_clock::now() - opened > std::chrono::milliseconds (300); });
        for (const char* text : { "all", "all", "Edit" })
            press (text);
        support::find<DeleteMark> (window,
                                   [&] (DeleteMark& mark)
                                   {
                                       mark.setToggleState (i % 2 == 0, juce::dontSendNotification);
                                       return false;
                                   });
        for (const char* text : { "Done", "+" })
            press (text);
        while (! window.controller.isEmpty()) // Some pages close while ports are being deleted.
            window.controller.popSubWindow();
        turn();
    }
    isEnding = true;
    changing.join();

    // A page may have begun to delete ports just before it closed. Its timer fires before this one.
    bool isOver = false;
    juce::Timer::callAfterDelay (100, [&] { isOver = true; });
    EXPECT_TRUE (runUntil ([&] { return isOver; }));
    std::printf ("The message thread was busy for %d ms at most.\n",
                 static_cast<int> (std::chrono::duration_cast<std::chrono::milliseconds> (longest).count()));
    EXPECT_LT (longest, std::chrono::seconds (10)); // It takes half a second, or more on a busy computer.
}

} // namespace Tr
