// ctest: timeout=500
#include "app/TwoHubs.h"
#include "support/BusService.h"
#include "support/WaitFor.h"

using namespace support;
using std::chrono::milliseconds;
using std::chrono::seconds;
using std::chrono::steady_clock;

// A computer goes to sleep while it plays, as when its lid is closed. For each protocol.
class Sleep : public TwoHubs, public testing::WithParamInterface<ProtocolWords>
{
protected:
    Sleep() : TwoHubs (GetParam()) {}

    // Connects the two, so that only the client is told about the sleep. While it sleeps, no program runs
    // there, and no packet comes in.
    void connectAndHear()
    {
        auto words = protocol.discoverable;
        words.push_back (protocol.hosts + "AllowAll");
        serving = startHub (*server, words);
        login.emplace();
        connecting = startHub (*client);
        ASSERT_TRUE (waitFor (
            [&] // until the client has found the server
            {
                return client->start ({ protocol.clients + "Connect", server->name })->finish() == 0;
            }));
        startInstruments();
        ASSERT_TRUE (waitFor ([&] { return login->isLocked(); }));
    }

    std::optional<LoginService> login;
};

TEST_P (Sleep, endsWhatSoundsAndPlaysAgainWithAnotherAddress)
{
    connectAndHear();
    std::string address = NetworkHosts::address (1);
    for (int night = 1; night <= 2 && ! HasFatalFailure(); ++night)
    {
        SCOPED_TRACE (night);
        atClient->play ("90 3C 40");
        ASSERT_TRUE (atServer->hear ("90 3C 40", seconds (5)));

        const auto begin = steady_clock::now();
        EXPECT_TRUE (login->fallAsleep());
        const auto waited = steady_clock::now() - begin;
        EXPECT_LT (waited, seconds (3)); // the system itself allows 5 s
        connecting->send (SIGSTOP);
        hosts->pullCable (1);
        EXPECT_TRUE (atServer->hear ("80 3C 40", milliseconds (1500))) << tellStory();

        // In the second night the other hub ends the session, and in the morning the network comes back late.
        std::this_thread::sleep_for (seconds (night == 1 ? 2 : 15));
        connecting->send (SIGCONT);
        login->wakeUp();
        std::this_thread::sleep_for (seconds (night == 1 ? 0 : 3));
        hosts->removeAddress (1, address + "/24");
        address = "10.66.0." + std::to_string (100 + night);
        hosts->addAddress (1, address + "/24");
        hosts->plugCable (1);
        const auto awake = steady_clock::now();
        ASSERT_TRUE (plays()) << tellStory();
        const std::chrono::duration<double> time = steady_clock::now() - awake;
        std::cout << "computer waited " << std::chrono::duration<double> (waited).count() << " s, plays "
                  << time.count() << " s after waking\n";
        EXPECT_LT (time, protocol.longestReturn);
        ASSERT_TRUE (waitFor ([&] { return login->isLocked(); }));
        tellStory(); // empties the pipes, because the hubs drop lines while they are full
    }
    end (*connecting);
    end (*serving);
}

INSTANTIATE_TEST_SUITE_P (OwnProtocol, Sleep,
                          testing::Values (ProtocolWords{ "-net", "-net", {}, seconds (13), seconds (8) }));
INSTANTIATE_TEST_SUITE_P (NetworkMidi2, Sleep, testing::Values (ProtocolWords{ "-nm2c", "-nm2h" }));
INSTANTIATE_TEST_SUITE_P (RtpMidi, Sleep,
                          testing::Values (ProtocolWords{
                              "-rtpc", "-rtph", { "-rtphEnableDiscoverable" }, seconds (70), seconds (25) }));
