// ctest: link=qtmnp timeout=300
#include "app/MusicOfNow.h"
#include "qtmnp/RawPeer.h"
#include "qtmnp/wire/DirectoryMessages.h"

#include <poll.h>

// Names, ids and addresses can be heard by everybody. A stranger in the network uses those of a computer that
// has played here before, whenever that one is away.
using std::chrono::seconds;
using std::chrono::steady_clock;
using support::Computer;
using support::HostProcess;
using support::Instrument;
using support::NetworkHosts;

namespace
{

constexpr const char *stageId = "0123456789ABCDEF0000", *studioId = "0123456789ABCDEF1111";

// Calls the hub again and again. It prints what it gets.
int callAsStudio()
{
    const Tarv::BNetAddress hub (Tarv::BString (NetworkHosts::address (0)), 37000);
    platform::startSockets();
    for (;;)
    {
        const auto socket = platform::openSocket (AF_INET, SOCK_STREAM, 0);
        if (platform::connectSocket (socket, hub.record(), hub.recordLength(), 1000) != 0)
            continue;
        RawPeer caller (socket);
        platform::setReceiveTimeout (socket, 500);
        caller.requestSession ("host1", QTMNP_Cap_MIDI, studioId);
        for (const auto end = steady_clock::now() + seconds (3); steady_clock::now() < end;)
            if (caller.next().type == QTMNP_MT_SessionEstablished)
                std::cout << "is in" << std::endl;
    }
}

// Announces itself five times a second, and lets everybody in who gives his password.
int answerAsStage()
{
    platform::startSockets();
    sockaddr_in any{};
    any.sin_family = AF_INET;
    any.sin_port = htons (37000);
    const auto directory = platform::openSocket (AF_INET, SOCK_DGRAM, 0);
    const auto server = platform::openSocket (AF_INET, SOCK_STREAM, 0);
    const int on = 1;
    setsockopt (directory.descriptor(), SOL_SOCKET, SO_BROADCAST, &on, sizeof on);
    for (const auto& socket : { directory, server })
        if (bind (socket.descriptor(), reinterpret_cast<sockaddr*> (&any), sizeof any) != 0)
            return 1;
    listen (server.descriptor(), 100);

    auto identity = makeIdentity ("host0", stageId);
    identity.address = Tarv::BNetAddress (uint32_t{ 0 }, 37000);
    const auto notice =
        qtmnp::writeDirectoryNotice (QTMNP_MT_DirectoryAnnounce, { 1, qtmnp::SentTo::network, identity });
    auto everybody = any;
    everybody.sin_addr.s_addr = inet_addr (NetworkHosts::broadcastAddress().c_str());
    std::vector<std::thread> callers;
    for (;;)
    {
        sendto (directory.descriptor(), notice.data(), notice.size(), 0,
                reinterpret_cast<sockaddr*> (&everybody), sizeof everybody);
        pollfd called{ server.descriptor(), POLLIN, 0 };
        if (poll (&called, 1, 200) <= 0)
            continue;
        callers.emplace_back (
            [socket = platform::Socket (::accept (server.descriptor(), nullptr, nullptr))]
            {
                RawPeer caller (socket);
                std::cout << "is called" << std::endl;
                caller.send (QTMNP_MT_Caps, { QTMNP_Cap_MIDI });
                caller.send (QTMNP_MT_SessionPasswordRequest, ByteVector (510));
                for (auto message = caller.next(); message.type >= 0; message = caller.next())
                    if (message.type == QTMNP_MT_SessionPassword)
                    {
                        std::cout << "has the password " + message.text() << std::endl;
                        caller.send (QTMNP_MT_SessionEstablished);
                    }
                    else if (message.type == QTMNP_MT_MIDI)
                        std::cout << "has a note" << std::endl;
            });
    }
}

class Impostors : public support::ComputersTest
{
protected:
    // "studio" has called "stage", and both have started again since.
    void SetUp() override
    {
        ComputersTest::SetUp();
        if (IsSkipped())
            return;
        hosts.emplace (3);
        stage.emplace (*hosts, 0);
        studio.emplace (*hosts, 1);
        stage->save ("Current", "GlobalInstanceId", stageId);
        studio->save ("Current", "GlobalInstanceId", studioId);
        atStageHub = startHub (*stage, { "-netAllowAll" });
        atStudioHub = startHub (*studio, { "-netConnect", "host0" });
        const auto bond = steady_clock::now();
        joinInstruments();
        stage->command ({ "-netNotAllowAll" });
        ASSERT_TRUE (stage->hasSaved ("Bonds") && studio->hasSaved ("Bonds"));

        std::this_thread::sleep_until (bond + seconds (11)); // Before that the bond may have got lost.
        end (*atStudioHub);
        atStudioHub = studio->start ({});
        joinInstruments();
        ASSERT_TRUE (stage->hasSaved (R"("Counts":true)") && studio->hasSaved (R"("Counts":true)"))
            << story();
    }

    void joinInstruments()
    {
        atStage.reset();
        atStudio.reset();
        atStage.emplace (*stage, *studio);
        atStudio.emplace (*studio, *stage);
        ASSERT_TRUE (atStage->join() && atStudio->join() && plays()) << story();
    }

    bool plays() { return reaches (*atStage, *atStudio) && reaches (*atStudio, *atStage); }

    void pullFor (int host, seconds time)
    {
        hosts->pullCable (host);
        std::this_thread::sleep_for (time);
        hosts->plugCable (host);
    }

    void expectBack (const std::string& what, seconds longest)
    {
        const auto begin = steady_clock::now();
        EXPECT_TRUE (plays()) << what << story();
        const std::chrono::duration<double> time = steady_clock::now() - begin;
        std::cout << what << ": " << time.count() << " s" << std::endl;
        EXPECT_LT (time, longest) << what << story();
    }

    std::string story()
    {
        return "\n--- stage\n" + storyOf (*atStageHub) + "\n--- studio\n" + storyOf (*atStudioHub);
    }

    std::optional<NetworkHosts> hosts;
    std::optional<Computer> stage, studio;
    std::unique_ptr<HostProcess> atStageHub, atStudioHub;
    std::optional<Instrument> atStage, atStudio;
};

} // namespace

TEST_F (Impostors, areNotLetInForAFriend)
{
    const auto stranger = hosts->start (2, callAsStudio);
    for (int i = 0; i < 3; ++i)
    {
        pullFor (1, seconds (3));
        expectBack ("a cable was out for 3 s", seconds (12));
    }
    pullFor (1, seconds (20));
    EXPECT_NE (storyOf (*atStageHub).find ("\"host1\" (10.66.0.3) wants to connect"), std::string::npos)
        << atStageHub->output();
    expectBack ("a cable was out for 20 s", seconds (15));
    stranger->send (SIGKILL);
    EXPECT_EQ (storyOf (*stranger), "");
    end (*atStudioHub);
    end (*atStageHub);
}

TEST_F (Impostors, getNoPasswordAndNoNote)
{
    stage->command ({ "-netPassword", "secret" });
    end (*atStudioHub);
    atStudioHub = studio->start ({});
    ASSERT_TRUE (atStudioHub->waitForLine ("requires password")) << story();
    studio->command ({ "-netSendPassword", "secret" });
    joinInstruments();

    const auto stranger = hosts->start (2, answerAsStage);
    pullFor (0, seconds (25));
    EXPECT_TRUE (stranger->waitForLine ("is called", std::chrono::milliseconds (1)))
        << "It has waited in vain.";
    expectBack ("a server was away for 25 s", seconds (15));
    hosts->removeAddress (0, NetworkHosts::address (0) + "/24");
    hosts->addAddress (0, "10.66.0.77/24");
    expectBack ("a server has moved", seconds (30));
    stranger->send (SIGKILL);
    EXPECT_EQ (storyOf (*stranger).find ("has "), std::string::npos) << stranger->output();
    end (*atStudioHub);
    end (*atStageHub);
}

// A friend can get another address, and lose the card that he plays by while he has a second one.
TEST_F (Impostors, areNotFriendsWhoMove)
{
    const auto expectBackAfter = [&] (const char* move, const std::function<void()>& begin)
    { expectMusicOfNow (*atStage, *atStudio, { move, 0, begin, [] {}, 6, true }); };
    expectBackAfter ("the client has moved", [&] { hosts->moveTo (1, "10.66.0.71"); });
    expectBackAfter ("the server has moved", [&] { hosts->moveTo (0, "10.66.0.70"); });
    hosts->addSecondCard (1, "10.66.0.91");
    expectBackAfter ("the client has lost a card", [&] { hosts->removeFirstCard (1); });
    hosts->addSecondCard (0, "10.66.0.90");
    expectBackAfter ("the server has lost a card", [&] { hosts->removeFirstCard (0); });
    end (*atStudioHub);
    end (*atStageHub);
}

TEST_F (Impostors, keepNoFriendAway)
{
    const auto stranger = hosts->start (2, answerAsStage);
    const auto unplug = [&] { hosts->pullCable (0); };
    const auto plug = [&] { hosts->plugCable (0); };
    for (const double gap : { 3, 6, 8 })
        expectMusicOfNow (*atStage, *atStudio, { "the server's cable was out", gap, unplug, plug, 5 });
    expectMusicOfNow (
        *atStage, *atStudio,
        { "the server has moved", 0, [&] { hosts->moveTo (0, "10.66.0.70"); }, [] {}, 6, true });
    const auto plugElsewhere = [&]
    {
        hosts->moveTo (0, "10.66.0.80");
        plug();
    };
    expectMusicOfNow (*atStage, *atStudio,
                      { "the server was away and has moved", 20, unplug, plugElsewhere, 6, true });
    stranger->send (SIGKILL);
    EXPECT_EQ (storyOf (*stranger).find ("has "), std::string::npos) << stranger->output();
    end (*atStudioHub);
    end (*atStageHub);
}
