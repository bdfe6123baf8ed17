#pragma once

#include "app/Impostor.h"
#include "app/MusicOfNow.h"
#include "foundation/ApplicationSettings.h"
#include "netmidi/peers/Peers.h"

// Every device in the network can read names, ids and addresses. In these tests a stranger uses those of a
// friend while the friend is absent.
namespace support
{

using std::chrono::seconds;
using std::chrono::steady_clock;

inline constexpr const char *stageId = "0123456789ABCDEF0000", *studioId = "0123456789ABCDEF1111";

inline int callAsStudio()
{
    return callAs ("host1", studioId, NetworkHosts::address (0));
}

inline int answerAsStage()
{
    return answerAs ("host0", stageId, NetworkHosts::broadcastAddress());
}

// The stranger doesn't know the bond. So it forwards the question of "studio" to "stage", and back to
// "studio" itself, and passes on their answers.
inline int answerWithBorrowedProofs()
{
    return answerAs ("host0", stageId, NetworkHosts::broadcastAddress(),
                     { { NetworkHosts::address (0), NetworkHosts::address (1) }, {} });
}

inline int sayGoodbyeAsStage()
{
    return answerAs ("host0", stageId, NetworkHosts::broadcastAddress(),
                     { {}, "user disconnected on server" });
}

class Impostors : public ComputersTest
{
protected:
    // "studio" calls "stage". They have a bond, as after an earlier session.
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

    // Afterwards "studio" has no session, because "stage" wants a password now.
    void wantPassword()
    {
        stage->command ({ "-netPassword", "secret" });
        end (*atStudioHub);
        atStudioHub = studio->start ({});
        ASSERT_TRUE (atStudioHub->waitForLine ("wants its password")) << story();
    }

    // From then on "studio" has the password in its settings.
    void givePassword()
    {
        wantPassword();
        studio->command ({ "-netSendPassword", "secret" });
        joinInstruments();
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
