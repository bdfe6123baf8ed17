#include "midi/routing/MIDIAliasManager.h"

#include "foundation/Alerts.h"
#include "foundation/BXmlElement.h"
#include "midi/ports/ManagerFixture.h"
#include "midi/routing/MidiLock.h"
#include "support/EventQueue.h"

#include <gmock/gmock.h>
#include <string>
#include <vector>

using namespace Tr;
using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

class Recorder : public MIDIAliasManager::Listener
{
public:
    Recorder() { MIDIAliasManager::instance()->addListener (this); }

    ~Recorder() override { MIDIAliasManager::instance()->removeListener (this); }

    void aliasesChanged() override { events.push_back ("list"); }

    void aliasAdded (MIDIAlias* alias) override { note ("added ", alias); }

    void aliasChanged (MIDIAlias* alias) override { note ("changed ", alias); }

    std::vector<std::string> take() { return std::exchange (events, {}); }

private:
    void note (std::string event, MIDIAlias* alias)
    {
        EXPECT_FALSE (MidiLock::isHeldByThisThread());
        events.push_back (event + alias->getName().c_str());
    }

    std::vector<std::string> events;
};

class MIDIAliasManagerTest : public ManagerFixture
{
protected:
    static std::vector<std::string> names (const MIDIAliasList& list)
    {
        std::vector<std::string> result;
        for (const auto* alias : list)
            result.emplace_back (alias->getName().c_str());
        return result;
    }
};

TEST_F (MIDIAliasManagerTest, FindsAliasesByNameAndDirection)
{
    auto* keys = in ("Keys");
    EXPECT_EQ (in (" keys "), keys);
    EXPECT_EQ (aliases().findAlias ("Keys", MIDIAlias::output), nullptr);
    EXPECT_NE (out ("Keys"), keys);
    EXPECT_EQ (aliases().findAlias (" ", MIDIAlias::input, true), nullptr);
    EXPECT_EQ (aliases().indexOf ("KEYS", MIDIAlias::output), 1);
    EXPECT_EQ (aliases().indexOf ("Drums", MIDIAlias::output), -1);
}

TEST_F (MIDIAliasManagerTest, FindsAliasesByPartOfTheName)
{
    for (const auto* name : { "Grand Piano", "Keyboard", "Keyboard 2", "Synth", "Synth Bass" })
        in (name);
    in ("Organ")->setOwnPort ("Organ");

    struct Case
    {
        const char* name;
        bool userAliasesOnly;
        const char* found;
    };

    for (const auto& [name, userAliasesOnly, found] :
         std::vector<Case>{ { "synth", false, "Synth" }, // the whole name wins
                            { "Synth B", false, "Synth Bass" },
                            { "Key", false, nullptr }, // two names begin with it
                            { "keyboard 2", false, "Keyboard 2" },
                            { "o", false, "Organ" }, // begins with it, while others only contain it
                            { "o", true, nullptr },  // the names of ports don't count
                            { "piano", false, "Grand Piano" },
                            { "a", false, nullptr },
                            { "", false, nullptr } })
    {
        const auto* alias = aliases().findAliasLoose (name, MIDIAlias::input, userAliasesOnly);
        EXPECT_EQ (alias == nullptr ? "" : alias->getName(), found == nullptr ? "" : found) << name;
    }
}

TEST_F (MIDIAliasManagerTest, TellsChangesOnceAndInOrder)
{
    Recorder recorder;
    in ("Keys");
    EXPECT_THAT (recorder.take(), ElementsAre ("added Keys", "list"));
    in ("Keys");
    EXPECT_THAT (recorder.take(), IsEmpty());
    {
        const MIDIAliasManager::Update outer;
        {
            const MIDIAliasManager::Update inner;
            out ("Synth");
            EXPECT_TRUE (aliases().assign ("Keys", MIDIAlias::input, "", "USB Keys", false));
            EXPECT_TRUE (aliases().assign ("Synth", MIDIAlias::output, "Bass", "", false));
        }
        EXPECT_FALSE (aliases().assign ("Keys", MIDIAlias::input, "Keys", "USB Keys", false));
        EXPECT_THAT (recorder.take(), IsEmpty());
    }
    EXPECT_THAT (recorder.take(), ElementsAre ("changed Keys", "added Bass", "changed Bass", "list"));

    // If a listener creates an alias, that is reported too.
    struct Maker : MIDIAliasManager::Listener
    {
        void aliasAdded (MIDIAlias*) override { out ("Late"); }
    } maker;

    aliases().addListener (&maker);
    out ("Early");
    aliases().removeListener (&maker);
    EXPECT_THAT (recorder.take(), testing::IsSupersetOf ({ "added Early", "added Late", "list" }));
}

TEST_F (MIDIAliasManagerTest, AssignsAliasesToPorts)
{
    EXPECT_FALSE (aliases().assign ("Keys", MIDIAlias::input, "", "Piano", false));
    EXPECT_EQ (aliases().count(), 0);
    EXPECT_TRUE (aliases().assign ("Keys", MIDIAlias::input, "", "Piano", true));
    auto* keys = in ("Keys");
    EXPECT_EQ (keys->getDevice(), "Piano");
    EXPECT_EQ (keys->resolve(), nullptr); // the port is not known yet
    auto* piano = in ("Piano");
    EXPECT_EQ (keys->resolve(), piano);

    piano->setOwnPort ("piano");
    EXPECT_TRUE (piano->hasFlag (MIDIAlias::directPort));
    EXPECT_EQ (piano->resolve(), piano);

    MIDIAliasList ofPort;
    aliases().collectAliasesOfDevice ("PIANO", MIDIAlias::input, ofPort);
    EXPECT_THAT (names (ofPort), ElementsAre ("Keys", "Piano"));

    EXPECT_EQ (aliases().assignOrCreate ("Keys", "Organ", MIDIAlias::input), 0);
    EXPECT_EQ (keys->getDevice(), "Organ");
    EXPECT_TRUE (aliases().assign ("Keys", MIDIAlias::input, "Stage", "(None persistent)", false));
    EXPECT_EQ (keys->describe(), "MIDIAlias IN  \"Stage\"");
    EXPECT_TRUE (keys->hasFlag (MIDIAlias::noPersistentDevice));
}

TEST_F (MIDIAliasManagerTest, EveryPortHasAnAliasThatFollowsIt)
{
    manager.setStopped (false);
    auto* mine = in ("Stage");
    aliases().assignDevice (*mine, "Keys");
    plug (true, "Keys");
    auto* keys = aliases().findAlias ("Keys", MIDIAlias::input);
    ASSERT_NE (keys, nullptr);
    EXPECT_EQ (keys->describe(), "MIDIAlias IN  device \"Keys\"");
    EXPECT_NE (keys->getPort(), nullptr);
    EXPECT_EQ (mine->getPort(), keys->getPort());

    Recorder recorder;
    unplug (true, "Keys");
    EXPECT_EQ (keys->getDevice(), "");
    EXPECT_EQ (mine->getDevice(), "Keys");
    EXPECT_THAT (recorder.take(), testing::Contains ("changed Keys"));
    plug (true, "Keys");
    EXPECT_TRUE (keys->hasFlag (MIDIAlias::directPort));
    EXPECT_NE (keys->getPort(), nullptr);
}

TEST_F (MIDIAliasManagerTest, WhatTheUserSaidOutlastsPortsAndProjects)
{
    manager.setStopped (false);
    plug (false, "MPK");
    plug (false, "Synth");
    unplug (false, "Synth");
    auto* synth = out ("Synth");
    EXPECT_TRUE (aliases().assignDevice (*synth, "MPK"));
    const auto leadsTo = [&] { return synth->getPort()->displayName(); };
    EXPECT_EQ (leadsTo(), "MPK");

    plug (false, "Synth"); // for a moment
    EXPECT_EQ (leadsTo(), "Synth");
    unplug (false, "Synth");
    EXPECT_EQ (leadsTo(), "MPK");

    const auto lend = [] (const char* device, const char* project = "song.tksp")
    {
        Tarv::BXmlElement definition ("To");
        definition.setAttribute ("Name", "Synth");
        definition.setAttribute ("Type", "out");
        definition.setAttribute ("Device", device);
        aliases().addFromDefinition (definition, project);
    };
    for (const auto* nothing : { "", "Synth" })
    {
        lend (nothing);
        EXPECT_EQ (leadsTo(), "MPK") << nothing;
    }
    lend ("Old Synth");
    EXPECT_EQ (synth->getDevice(), "Old Synth");
    EXPECT_EQ (synth->getPort(), nullptr);
    aliases().endLoans();
    EXPECT_EQ (leadsTo(), "MPK");

    // If the user assigns a port during the loan, that is the user's choice, even if it is the same port as
    // before.
    lend ("Old Synth");
    EXPECT_TRUE (aliases().assignDevice (*synth, "MPK"));
    EXPECT_EQ (leadsTo(), "MPK");
    lend ("Old Synth");
    EXPECT_EQ (leadsTo(), "MPK");
    lend ("Old Synth", "other.tksp");
    EXPECT_EQ (synth->getDevice(), "Old Synth");
    EXPECT_TRUE (aliases().assignDevice (*synth, "synth")); // back to its own port
    aliases().endLoans();
    EXPECT_EQ (synth->getPort(), nullptr);
    plug (false, "Synth");
    EXPECT_EQ (leadsTo(), "Synth");
}

// While another program uses a device, the device has another name. The alias follows it, and a loan stays a
// loan.
TEST_F (MIDIAliasManagerTest, LoansFollowTheirDevice)
{
    manager.setStopped (false);
    plug (false, "MPK");
    aliases().createAlias ("Lead", "old MPK", MIDIAlias::output);
    EXPECT_EQ (out ("Lead")->getChoice(), "MPK");

    plug (false, "Piano");
    out ("Lead")->lendDevice ("old Piano", "song.tksp");
    aliases().notifyChanged();
    EXPECT_EQ (out ("Lead")->getDevice(), "Piano");
    aliases().endLoans();
    EXPECT_EQ (out ("Lead")->getDevice(), "MPK");
}

TEST_F (MIDIAliasManagerTest, ListsWhatIsInUseWithoutItsPort)
{
    manager.setStopped (false);
    plug (false, "MPK");
    MIDIDeviceRequester requester;
    aliases().createAlias ("Lead", "MPK", MIDIAlias::output);
    aliases().createAlias ("Bass", "Old Synth", MIDIAlias::output);
    aliases().createAlias ("Unused", "Old Synth", MIDIAlias::output);
    aliases().createAlias ("Quiet", "(none persistent)", MIDIAlias::output);
    for (const auto* name : { "Lead", "Bass", "Quiet", "Drums" })
        out (name)->addRequester (&requester);
    EXPECT_THAT (aliases().listUnassigned(), ElementsAre ("Bass", "Drums"));
    unplug (false, "MPK");
    EXPECT_THAT (aliases().listUnassigned(), ElementsAre ("Lead", "Bass", "Drums"));
}

TEST_F (MIDIAliasManagerTest, MatchesInputsAndOutputsOfOneDevice)
{
    manager.setStopped (false);
    for (const auto* name : { "Keys", "Drums" })
        for (const auto isInput : { true, false })
            plug (isInput, name);
    EXPECT_TRUE (in ("Keys")->matches (*out ("Keys")));
    EXPECT_FALSE (in ("Keys")->matches (*out ("Drums")));
    EXPECT_FALSE (in ("Keys")->matches (*in ("Keys")));

    EXPECT_TRUE (in ("Stage In 2")->matches (*out ("stage out 2")));
    EXPECT_FALSE (in ("Stage In 2")->matches (*out ("Stage Out 3")));
    EXPECT_FALSE (in ("Stage")->matches (*out ("Drums"))); // a mere name, and a name with a port
    EXPECT_EQ (manager.findMatchingAlias (in ("Drums")), out ("Drums"));
}

TEST_F (MIDIAliasManagerTest, CountsRequestersOnce)
{
    MIDIDeviceRequester first;
    auto* keys = in ("Keys");
    Recorder recorder;
    {
        MIDIDeviceRequester second;
        EXPECT_TRUE (keys->addRequester (&first));
        EXPECT_FALSE (keys->addRequester (&first));
        EXPECT_FALSE (keys->addRequester (nullptr));
        EXPECT_THAT (recorder.take(), ElementsAre ("list"));
        EXPECT_TRUE (keys->addRequester (&second));
        EXPECT_TRUE (keys->addPassiveRequester (&second));
        EXPECT_TRUE (keys->hasRequester (&second));
        EXPECT_EQ (keys->countRequesters(), 2);
        recorder.take();
    }
    // A requester withdraws its requests when it is destroyed.
    EXPECT_EQ (keys->countRequesters(), 1);
    EXPECT_EQ (keys->countPassiveRequesters(), 0);
    EXPECT_THAT (recorder.take(), ElementsAre ("list"));
    EXPECT_TRUE (keys->removeRequester (&first));
    EXPECT_FALSE (keys->removeRequester (&first));
}

TEST_F (MIDIAliasManagerTest, AlertsWhileAnAliasInUseHasNoPort)
{
    struct AlertRecorder : Tarv::Alerts::Listener
    {
        AlertRecorder() { Tarv::Alerts::getInstance()->addListener (this); }

        ~AlertRecorder() override { Tarv::Alerts::getInstance()->removeListener (this); }

        void onAlertNew (const Tarv::Alert& alert) override
        {
            events.add ("new " + std::string (alert.id.c_str()));
        }

        void onAlertChanged (const Tarv::Alert& alert) override
        {
            const std::string text = alert.text.c_str();
            events.add (text.substr (0, text.find ('\n')));
        }

        void onAlertRemoved (const Tarv::Alert& alert) override
        {
            events.add ("removed " + std::string (alert.id.c_str()));
        }

        support::EventQueue events;
    } alerts;

    MIDIDeviceRequester requester;
    auto* excused = out ("Excused");
    excused->setFlag (MIDIAlias::internal, true);
    excused->addRequester (&requester);
    in ("Keys")->addRequester (&requester);
    EXPECT_EQ (alerts.events.next(), "new UnassignedAlias");
    const auto alert = Tarv::Alerts::getInstance()->find ("UnassignedAlias");
    ASSERT_TRUE (alert.has_value());
    EXPECT_EQ (alert->buttons[0].action, "show.530");
    EXPECT_TRUE (alert->text.startsWith ("Not plugged in: Keys\n")) << alert->text.c_str();
    for (const auto* name : { "Pads", "Bass" })
        in (name)->addRequester (&requester);
    EXPECT_EQ (alerts.events.next(), "Not plugged in: Keys, Pads, Bass");
    for (const auto* name : { "Lead", "Drums" })
        in (name)->addRequester (&requester);
    EXPECT_EQ (alerts.events.next(), "Not plugged in: Keys, Pads, Bass and 2 more");

    for (const auto* name : { "Pads", "Bass", "Lead", "Drums" })
        in (name)->removeRequester (&requester);
    EXPECT_EQ (alerts.events.next(), "Not plugged in: Keys");
    aliases().assignDevice (*in ("Keys"), "USB Keys");
    EXPECT_EQ (alerts.events.next(), "removed UnassignedAlias");
}

} // namespace
