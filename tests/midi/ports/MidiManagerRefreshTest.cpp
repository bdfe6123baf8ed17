#include "midi/ports/ManagerFixture.h"
#include "midi/ports/TypeCodes.h"
#include "support/LogCapture.h"

#include <map>

using namespace Tr;
using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

class MidiManagerRefreshTest : public ManagerFixture
{
protected:
    MIDIDeviceRequester requester;

    MidiManagerDev& entry (int index, bool isInput = true) { return *manager.getDevice (index, isInput); }

    // Display names of the ports that are there.
    std::vector<std::string> present (bool isInput)
    {
        std::vector<std::string> names;
        for (int i = 0; i < manager.countDevices (isInput); ++i)
            if (auto* device = manager.getDevice (i, isInput); device != nullptr && device->isPresent())
                names.emplace_back (device->displayName().c_str());
        return names;
    }
};

TEST_F (MidiManagerRefreshTest, APortThatReturnsKeepsItsPlaceAndOpensAgain)
{
    manager.setStopped (false);
    connect (in ("Keys"), out ("Synth"));
    plug (true, "Organ");
    plug (true, "Keys");
    plug (false, "Synth");
    ASSERT_TRUE (family.isOpen (true, "Keys"));
    auto* const alias = entry (1).getPrimaryAlias();
    EXPECT_EQ (alias, in ("Keys"));

    LogCapture log;
    ControlRecorder events;
    unplug (true, "Keys");
    EXPECT_FALSE (family.isOpen (true, "Keys"));
    EXPECT_FALSE (entry (1).isPresent());
    EXPECT_EQ (alias->getPort(), nullptr);
    EXPECT_THAT (log.take(), ElementsAre ("3 Vanished MIDI INPUT   : Keys"));
    EXPECT_THAT (events.take(), testing::Contains ("closed IN 1"));

    plug (true, "Keys");
    EXPECT_THAT (log.take(), ElementsAre ("3 Discovered MIDI INPUT : Keys"));
    EXPECT_THAT (events.take(),
                 testing::IsSupersetOf ({ "opening IN 1", "log: Opened MIDI INPUT 'Keys'", "opened IN 1" }));
    EXPECT_EQ (entry (1).getPrimaryAlias(), alias);
    EXPECT_EQ (alias->getPort(), &entry (1));
    EXPECT_EQ (manager.countDevices (true), 2);

    family.receive ("Keys", { 0x90, 60, 100 });
    EXPECT_THAT (family.takeSent ("Synth"), ElementsAre (Bytes{ 0x90, 60, 100 }));
}

TEST_F (MidiManagerRefreshTest, ADeviceTakesItsPortAlongToItsNewName)
{
    manager.setStopped (false);
    in ("Synth (2)")->addRequester (&requester);
    family.plug (true, "Synth", "1");
    plug (true, "Synth", "2");
    EXPECT_THAT (present (true), ElementsAre ("Synth", "Synth (2)"));
    const auto port = entry (1).getState()->port;
    ASSERT_TRUE (port != nullptr && port->isOpen());

    // The second one is the only one now.
    family.unplug (true, "Synth");
    plug (true, "Synth", "2");
    EXPECT_THAT (present (true), ElementsAre ("Synth"));
    EXPECT_EQ (entry (0).getState()->port, port);
    EXPECT_EQ (port->displayName(), "Synth");
    EXPECT_FALSE (port->isOpen()); // nobody asked for "Synth"
    EXPECT_EQ (entry (1).getState()->port, nullptr);
}

TEST_F (MidiManagerRefreshTest, TwoFamiliesWithOnePortName)
{
    FakeFamily second (0x444E4332);
    manager.addFactory (&second);
    manager.setStopped (false);
    plug (true, "Net 1");
    second.plug (true, "Net 1");
    manager.refreshDeviceList (false);
    EXPECT_THAT (present (true), ElementsAre ("Net 1", "Net 1"));
    EXPECT_EQ (entry (1).typeCode(), second.typeCode());

    // The name means the port that is there.
    unplug (true, "Net 1");
    EXPECT_EQ (manager.getDevice (0, true), nullptr);
    EXPECT_EQ (in ("Net 1")->getPort(), &entry (1));

    // One that comes later takes over the entry of one that has gone.
    plug (true, "Net 2");
    unplug (true, "Net 2");
    const auto index = manager.findDeviceIndex ("Net 2", true);
    second.plug (true, "Net 2");
    manager.refreshDeviceList (false);
    EXPECT_EQ (manager.findDeviceIndex ("Net 2", true, second.typeCode()), index);
    EXPECT_TRUE (entry (index).isPresent());
}

TEST_F (MidiManagerRefreshTest, ARefreshFromInsideAListenerLosesNothing)
{
    struct Discoveries : MidiManager::DiscoveryListener
    {
        void portDiscovered (MidiManager& manager, int index, bool isInput) override
        {
            ++found[manager.getDevice (index, isInput)->displayName().c_str()];
            if (first)
            {
                first = false;
                family->plug (true, "Second");
                EXPECT_FALSE (manager.refreshDeviceList (false)); // this refresh makes another pass
            }
        }

        void portVanished (MidiManager&, int, bool) override {}

        FakeFamily* family = nullptr;
        bool first = true;
        std::map<std::string, int> found;
    } discoveries;

    discoveries.family = &family;
    manager.discoveryListeners.add (&discoveries);
    manager.setStopped (false);
    plug (true, "First");
    EXPECT_GE (discoveries.found["First"], 1);
    EXPECT_EQ (discoveries.found["Second"], 1);
}

TEST_F (MidiManagerRefreshTest, OwnVirtualPortsAreNotOpenedThroughTheSystem)
{
    FakeFamily system (TypeCode::MIDI), ours (TypeCode::ZMID);
    manager.addFactory (&system);
    manager.addFactory (&ours);
    manager.setStopped (false);
    system.plug (true, "X", "before");
    system.plug (true, "2- X");
    system.plug (true, "Keys");
    system.plug (false, "X");
    manager.refreshDeviceList (true);
    EXPECT_EQ (present (true).size(), 3u);

    ours.plug (false, "X"); // What we send there comes in at "X".
    manager.refreshDeviceList (false);
    EXPECT_THAT (present (true), ElementsAre ("Keys"));
    EXPECT_THAT (present (false), ElementsAre ("X", "X"));
}

TEST_F (MidiManagerRefreshTest, AFamilyThatLeavesTakesItsPortsAlong)
{
    manager.setStopped (false);
    connect (in ("Keys"), out ("Synth"));
    {
        FakeFamily guest (0x54534547);
        manager.addFactory (&guest);
        guest.plug (true, "Keys");
        EXPECT_NE (manager.getDevice (0, true), nullptr); // a new family is listed at the next question
        EXPECT_TRUE (guest.isOpen (true, "Keys"));
    }
    EXPECT_FALSE (entry (0).isPresent());
    EXPECT_EQ (entry (0).getState()->port, nullptr);

    // Its port may come back in another family.
    plug (true, "Keys");
    EXPECT_TRUE (family.isOpen (true, "Keys"));
    EXPECT_EQ (manager.countDevices (true), 1);
}

TEST_F (MidiManagerRefreshTest, FindsPortsAndTheirPartners)
{
    manager.setStopped (false);
    plug (true, "Organ");
    plug (true, "Keys In");
    plug (false, "Keys Out");
    EXPECT_EQ (manager.findPartnerPort (0, false), 1);
    EXPECT_EQ (manager.findPartnerPort (0, true), -1);
    EXPECT_EQ (manager.findMatchingAlias (in ("Keys In")), out ("Keys Out"));

    EXPECT_EQ (manager.findDeviceIndex ("keys in", true), -1);
    EXPECT_EQ (manager.findOrAddInput ("keys in", 0, false), 1);
    EXPECT_EQ (manager.findOrAddInput ("Keys In", 1234, false), -1);
    EXPECT_EQ (manager.findOrAddInput ("New", 0, false), -1);
    EXPECT_EQ (manager.findOrAddInput ("New", 0, true), 2);
    EXPECT_FALSE (entry (2).isPresent());
    EXPECT_EQ (manager.getDeviceAlias (2, true), in ("New"));
    EXPECT_EQ (manager.findOrAddInput ("", 0, true), -1);
}

} // namespace
