#include "qtmnp/UDP_MIDI_Directory.h"

#include "RawPeer.h"
#include "support/EventQueue.h"
#include "support/LogCapture.h"
#include "support/NetworkHosts.h"

#include <cstdlib>
#include <fstream>
#include <gmock/gmock.h>
#include <iostream>
#include <random>
#include <set>
#include <sys/resource.h>

using support::NetworkHosts;
using Tarv::BNetAddress;
using testing::Contains;
using testing::HasSubstr;

namespace
{

Tr::NetMidiIdentity makeServer (const std::string& name)
{
    auto identity = makeIdentity (name.c_str());
    identity.address = BNetAddress::anyIPv4.withPort (37000);
    return identity;
}

// Tells who came and who went: "found Studio", "lost Studio".
class Watcher : public UDP_MIDI_Directory::Listener
{
public:
    explicit Watcher (UDP_MIDI_Directory& watched) : directory (watched) { directory.listeners.add (this); }

    ~Watcher() override { directory.listeners.remove (this); }

    void remoteIdentitiesChanged (UDP_MIDI_Directory*) override
    {
        const std::lock_guard hold (lock);
        std::set<std::string> now;
        for (const auto& peer : directory.getRemoteIdentities())
            now.insert (peer.name.c_str());
        for (const auto& name : now)
            if (known.count (name) == 0)
                tell ("found " + name);
        for (const auto& name : known)
            if (now.count (name) == 0)
                tell ("lost " + name);
        known = now;
    }

    virtual void tell (const std::string& event) { events.add (event); }

    support::EventQueue events;

private:
    UDP_MIDI_Directory& directory;
    std::mutex lock;
    std::set<std::string> known;
};

class Printer : public Watcher
{
public:
    using Watcher::Watcher;

    void tell (const std::string& event) override
    {
        if (event.find ("Forged") == std::string::npos)
            std::cout << event << std::endl;
    }
};

long readMemory()
{
    long size = 0, resident = 0;
    std::ifstream ("/proc/self/statm") >> size >> resident;
    return resident * 4;
}

// A hub in a process of its own. Each line that it reads is a command.
int runHub (const std::string& name)
{
    platform::startSockets();
    UDP_MIDI_Directory directory (name.c_str());
    Printer printer (directory);
    directory.addLocalIdentity (makeServer (name));
    if (directory.start (37000).failed)
        return 2;
    std::cout << "ready" << std::endl;
    for (std::string line; std::getline (std::cin, line);)
        if (line == "query")
            directory.queryAllNow();
        else if (line == "status")
        {
            rusage used{};
            ::getrusage (RUSAGE_SELF, &used);
            std::cout << "entries " << directory.countEntries() << " memory " << readMemory() << " kB time "
                      << used.ru_utime.tv_sec + used.ru_stime.tv_sec << " s" << std::endl;
        }
        else
            directory.addUnicastHost (BNetAddress (Tarv::BString (line.c_str())));
    directory.stop();
    return 0;
}

} // namespace

TEST (UDP_MIDI_Directory, FindsOthersOnTheSamePortAndSaysGoodBye)
{
    platform::startSockets();
    UDP_MIDI_Directory a ("A"), b ("B");
    Watcher seenByA (a), seenByB (b);
    a.loopbackOnly = b.loopbackOnly = true;
    a.addLocalIdentity (makeServer ("A"));
    const auto started = a.start (0);
    EXPECT_FALSE (started.failed);
    EXPECT_EQ (started.text(), Tarv::BString::format ("A started on port %d", a.getPort()));
    EXPECT_EQ (a.start (37000).detail, "Already running");

    EXPECT_FALSE (b.start (a.getPort()).failed);
    EXPECT_EQ (seenByB.events.next(), "found A");
    b.addLocalIdentity (makeServer ("B"));
    EXPECT_EQ (seenByA.events.next(), "found B");

    LogCapture log;
    b.stop();
    EXPECT_EQ (seenByA.events.next(), "lost B");
    EXPECT_THAT (log.take(), Contains ("3 B stopped "));
    EXPECT_FALSE (b.start (a.getPort()).failed);
    EXPECT_EQ (seenByA.events.next(), "found B");
}

// The wait for a peer that says nothing any more is what makes this test long.
TEST (UDP_MIDI_Directory, HubsOfOneNetworkSeeEachOtherComeAndGo)
{
    if (const auto reason = NetworkHosts::whyMissing(); ! reason.empty())
        GTEST_SKIP() << reason;

    NetworkHosts hosts (3);
    std::vector<std::unique_ptr<support::HostProcess>> hubs;
    const auto start = [&] (int host)
    { return hosts.start (host, [=] { return runHub ("Hub " + std::to_string (host)); }); };
    for (int i = 0; i < 3; ++i)
        hubs.push_back (start (i));
    EXPECT_TRUE (hubs[0]->waitForLine ("found Hub 2")) << hubs[0]->output();
    EXPECT_TRUE (hubs[1]->waitForLine ("found Hub 2")) << hubs[1]->output();
    EXPECT_TRUE (hubs[2]->waitForLine ("found Hub")) << hubs[2]->output();
    EXPECT_TRUE (hubs[2]->waitForLine ("found Hub")) << hubs[2]->output();

    // A host without a way to it disturbs nobody.
    EXPECT_EQ (hosts.start (0, { "ip", "route", "delete", "default" })->finish(), 0);
    hubs[0]->writeLine ("192.0.2.1");

    hubs[2]->send (SIGKILL);
    for (int i : { 0, 1 })
        hubs[size_t (i)]->writeLine ("query");
    EXPECT_TRUE (hubs[0]->waitForLine ("lost Hub 2", std::chrono::seconds (40))) << hubs[0]->output();
    EXPECT_TRUE (hubs[1]->waitForLine ("lost Hub 2", std::chrono::seconds (40))) << hubs[1]->output();

    hubs[2] = start (2);
    EXPECT_TRUE (hubs[0]->waitForLine ("found Hub 2")) << hubs[0]->output();
    EXPECT_TRUE (hubs[1]->waitForLine ("found Hub 2")) << hubs[1]->output();

    EXPECT_EQ (hubs[2]->finish(), 0);
    EXPECT_TRUE (hubs[0]->waitForLine ("lost Hub 2")) << hubs[0]->output();
    EXPECT_THAT (hubs[0]->output(), testing::Not (HasSubstr ("lost Hub 1")));
}
