#include "gui/network/details/PeerPortWatch.h"

#include "qtmnp/SessionFixtures.h"

#include <atomic>
#include <gtest/gtest.h>
#include <thread>

// The user opens and closes a page while the peer sends lists. The session ends while a page is open.
TEST (PeerPortWatch, hearsOfItsPeerOnly)
{
    OpenServer server;
    ASSERT_FALSE (server.start (0).failed);
    for (int round = 0; round < 5; ++round)
    {
        auto peer = server.connect();
        peer.requestSession ("Studio", QTMNP_ownCapabilities);
        ASSERT_EQ (peer.waitFor (QTMNP_MT_SessionEstablished).type, QTMNP_MT_SessionEstablished);
        const auto session = server.session();
        const auto key = session->getRemoteIdentity().peer;

        std::atomic<bool> isOver{ false };
        std::thread sender (
            [&]
            {
                size_t count = 0;
                const auto page = qtmnp::SubPortListPage::write (
                    QTMNP_SubPort_DirectMIDI, { { QTMNP_SubPort_DirectMIDI, 1, 3, "Keys", {} } }, 0, count);
                while (! isOver)
                {
                    peer.send (QTMNP_MT_SubPortList, page);
                    std::this_thread::yield();
                }
            });
        {
            std::atomic<int> changes{ 0 };
            PeerPortWatch stranger ([] { ADD_FAILURE(); });
            stranger.follow (session);
            for (int opened = 0; opened < 20; ++opened)
            {
                PeerPortWatch watch ([&] { ++changes; });
                watch.follow (session, key);
                while (changes == 0 || ! watch.getOffered())
                    std::this_thread::yield();
                EXPECT_EQ (watch.getOffered()->front().name, "Keys");
            }
            PeerPortWatch last ([&] { ++changes; });
            last.follow (session, key);
            session->onError ("enough");
            session->destroy();
        }
        isOver = true;
        sender.join();
        peer.close();
    }
}
