#include "foundation/AppEvents.h"

#include <functional>
#include <gmock/gmock.h>
#include <string>

using namespace Tarv;

namespace
{
std::string calls;

struct Noisy : AppEvents::Listener
{
    explicit Noisy (char letter) : name (letter) { AppEvents::getInstance()->addListener (this); }

    void suspended (AppEvents*) override
    {
        calls += name;
        if (whenCalled)
            whenCalled();
    }

    void commandLine (AppEvents*, BStringList& arguments) override
    {
        calls += name;
        arguments.list.remove (BString (&name, 1));
    }

    void leave() { AppEvents::getInstance()->removeListener (this); }

    const char name;
    std::function<void()> whenCalled;
};
} // namespace

TEST (AppEvents, NothingIsSentBeforeAListenerRegisters)
{
    AppEvents::sendSuspended();
    AppEvents::sendResumed();
    {
        const AppEvents::Listener listener;
    }
    EXPECT_EQ (AppEvents::getExisting(), nullptr);
}

TEST (AppEvents, ListenersThatLeaveDuringTheCall)
{
    struct
    {
        int caller;
        int leaving;
        const char* first;  // calls for the first event
        const char* second; // calls for the next event
    } const cases[] = {
        { 1, 1, "CBA", "CA" }, { 2, 0, "CB", "CB" },  { 0, 2, "CBA", "BA" },
        { 1, 0, "CB", "CB" },  { 2, 2, "CBA", "BA" }, { 0, 0, "CBA", "CB" },
    };

    for (const auto& [caller, leaving, first, second] : cases)
    {
        Noisy listeners[] = { Noisy ('A'), Noisy ('B'), Noisy ('C') };
        // It is registered already, so this changes nothing.
        AppEvents::getInstance()->addListener (&listeners[0]);
        listeners[caller].whenCalled = [&, who = leaving] { listeners[who].leave(); };
        calls.clear();
        AppEvents::sendSuspended();
        EXPECT_EQ (calls, first);
        calls.clear();
        AppEvents::sendSuspended();
        EXPECT_EQ (calls, second);
    }
}

TEST (AppEvents, ListenersTakeTheirArguments)
{
    Noisy a ('A'), b ('B');
    BStringList arguments;
    arguments.splitCommandLine ("A x B");
    calls.clear();
    AppEvents::sendCommandLine (arguments);
    EXPECT_EQ (calls, "BA");
    EXPECT_STREQ (arguments.join().c_str(), "x\n");
    EXPECT_TRUE (a.query (AppEvents::getInstance(), "anything").isEmpty());
}
