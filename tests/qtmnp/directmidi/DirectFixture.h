#pragma once

#include "foundation/ApplicationSettings.h"
#include "midi/ports/ManagerFixture.h"
#include "midi/virtual/ZMIDIFactory.h"
#include "netmidi/ports/PeerPortKeeper.h"
#include "qtmnp/SessionFixtures.h"
#include "qtmnp/directmidi/DirectMIDISubPortConsumer.h"
#include "qtmnp/directmidi/DirectMIDISubPortProvider.h"
#include "qtmnp/directmidi/NetMIDISubPortPersistence.h"

namespace Tr
{

// A computer "Hub" with virtual ports and Direct MIDI, and peers that do what the test says.
class DirectFixture : public ManagerFixture
{
protected:
    static constexpr uint16_t in = QTMNP_SubPort_In, out = QTMNP_SubPort_Out, both = in | out;

    DirectFixture() :
        settings (*Tarv::ApplicationSettings::getInstance()),
        bus (*ZMIDIFactory::instance()),
        consumer (*DirectMIDISubPortConsumer::instance())
    {
        manager.addFactory (&bus);
        MidiManager::registerInitializer (&registration);
        consumer.virtualPortMode = true;
        consumer.start();
        manager.setStopped (false);
        EXPECT_FALSE (server.start (0).failed);
    }

    ~DirectFixture() override
    {
        server.stop();
        MidiManager::removeInitializer (&registration);
        delete NetMIDISubPortPersistence::getExisting();
        delete DirectMIDISubPortProvider::getExisting();
        delete &consumer;
        delete PeerPortKeeper::getExisting();
        manager.setStopped (true, true);
        delete &bus;
        delete &settings;
    }

    static NetMIDISubPortPersistence& persistence() { return *NetMIDISubPortPersistence::instance(); }

    RawPeer enter (const char* name = "Studio") const
    {
        auto peer = server.connect();
        peer.requestSession (name, QTMNP_ownCapabilities);
        EXPECT_EQ (peer.waitFor (QTMNP_MT_SessionEstablished).type, QTMNP_MT_SessionEstablished);
        return peer;
    }

    // Waits for the next request for a sub-port of the peer, and answers it. The sub-port gets this `index`
    // on the side of the peer. Returns the request.
    static qtmnp::SubPortOpen answerOpen (RawPeer& peer, uint16_t index, uint16_t offered, uint16_t open,
                                          uint8_t reason = 0)
    {
        const auto request = qtmnp::SubPortOpen::read (peer.waitFor (QTMNP_MT_SubPortOpen).payload);
        EXPECT_TRUE (request);
        if (! request)
            return {};
        peer.send (
            QTMNP_MT_SubPortOpenReply,
            qtmnp::SubPortOpenReply{ 2, 1, offered, open, index, request->requesterIndex, reason }.write());
        return *request;
    }

    // Opens a sub-port of the peer, which offers and grants these `directions`.
    std::shared_ptr<QTMNP_SubPort> open (RawPeer& peer, const char* name, uint16_t directions = both,
                                         uint16_t index = 0) const
    {
        const auto subPort = server.session()->getOrCreateSubPort ({ 2, 1, directions, name, {} });
        EXPECT_TRUE (subPort->requestOpen());
        answerOpen (peer, index, directions, directions);
        peer.typesUpToNow(); // By now all listeners have been told.
        EXPECT_EQ (subPort->getStatus().open, directions) << name;
        return subPort;
    }

    static void sendList (const RawPeer& peer, std::vector<const char*> names)
    {
        std::vector<QTMNP_SubPort_Info> list;
        for (const auto* name : names)
            list.push_back ({ 2, 1, both, name, {} });
        size_t count = 0;
        peer.send (QTMNP_MT_SubPortList, qtmnp::SubPortListPage::write (2, list, 0, count));
    }

    // The peer sends MIDI through the sub-port that has this `index` on the receiving side.
    static void play (const RawPeer& peer, uint16_t index, const ByteVector& midi)
    {
        auto payload = qtmnp::SubPortData{ 2, index, {} }.writeHeader();
        payload.insert (payload.end(), midi.begin(), midi.end());
        peer.send (QTMNP_MT_SubPortData, payload);
    }

    // Returns the virtual ports as "INPUT/OUTPUT", the names of their two sides. They are sorted.
    std::vector<std::string> virtualPorts() const
    {
        std::vector<std::string> names;
        for (const auto& port : bus.listPorts())
            names.push_back (std::string (port.inName.c_str()) + "/" + port.outName.c_str());
        std::sort (names.begin(), names.end());
        return names;
    }

    bool hasPort (bool isInput, const char* name) const
    {
        const auto* entry = manager.getDevice (manager.findDeviceIndex (name, isInput), isInput);
        return entry != nullptr && entry->isPresent();
    }

    // Returns the routes that aren't deleted as "FROM > TO". They are sorted.
    static std::vector<std::string> routes()
    {
        std::vector<std::string> names;
        for (int i = 0; const auto* route = router().getRoute (i); ++i)
            if (! route->hasFlag (MIDIRoute::deleted))
                names.push_back (std::string (route->getFrom()->getName().c_str()) + " > "
                                 + route->getTo()->getName().c_str());
        std::sort (names.begin(), names.end());
        return names;
    }

    Tarv::ApplicationSettings& settings;
    ZMIDIFactory& bus;
    DirectMIDISubPortConsumer& consumer;
    SubPorts_MMInit registration;
    OpenServer server;
};

} // namespace Tr
