#pragma once

#include "app/MusicOfNow.h"
#include "foundation/ApplicationSettings.h"
#include "netmidi/Peers.h"
#include "qtmnp/RawPeer.h"
#include "qtmnp/wire/DirectoryMessages.h"

#include <poll.h>

// Names, ids and addresses can be heard by everybody. A stranger in the network uses those of a computer that
// has played here before, whenever that one is away.
namespace support
{

using std::chrono::seconds;
using std::chrono::steady_clock;

inline constexpr const char *stageId = "0123456789ABCDEF0000", *studioId = "0123456789ABCDEF1111";

// Calls the hub again and again. It prints what it gets.
inline int callAsStudio()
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
inline int answerAsStage()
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

class Impostors : public ComputersTest
{
protected:
    // "studio" calls "stage", and both have played together before.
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
        saveBond (*stage, *studio, studioId);
        saveBond (*studio, *stage, stageId);
        atStageHub = startHub (*stage, { "-netAllowAll" });
        atStudioHub = startHub (*studio, { "-netConnect", "host0" });
        joinInstruments();
        stage->command ({ "-netNotAllowAll" });
    }

    void joinInstruments()
    {
        atStage.reset();
        atStudio.reset();
        atStage.emplace (*stage, *studio);
        atStudio.emplace (*studio, *stage);
        ASSERT_TRUE (atStage->join() && atStudio->join() && plays()) << story();
    }

    static void saveBond (const Computer& computer, const Computer& peer, const char* peerId)
    {
        const std::unique_ptr<Tr::Peers> peers (Tr::Peers::instance());
        peers->setBond (peers->find (peer.name.c_str(), peerId, {}), { { 1, 2, 3 }, 0, true });
        auto* const settings = Tarv::ApplicationSettings::getInstance();
        peers->saveSettings (*settings);
        for (const auto* key : { "Peers", Tr::Peers::bondsKey })
            computer.save (Tr::Peers::settingsSection, key,
                           settings->getSection (Tr::Peers::settingsSection)->getString (key).c_str());
    }

    bool plays() { return reaches (*atStage, *atStudio) && reaches (*atStudio, *atStage); }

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

} // namespace support
