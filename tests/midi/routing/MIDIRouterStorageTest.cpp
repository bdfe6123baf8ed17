#include "foundation/BIniFile.h"
#include "foundation/BVar.h"
#include "midi/ports/ManagerFixture.h"
#include "midi/routing/MIDIRouter.h"
#include "support/LogCapture.h"

#include <gmock/gmock.h>
#include <string>
#include <utility>
#include <vector>

using namespace Tr;
using Tarv::BString;
using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

using Keys = std::vector<std::pair<const char*, const char*>>;

class RouteStorageTest : public ManagerFixture
{
protected:
    // Lists the existing routes, without their numbers.
    static std::vector<std::string> describeAll()
    {
        std::vector<std::string> result;
        for (int i = 0; const auto* route = router().getRoute (i); ++i)
            if (const auto text = route->toString(); ! route->hasFlag (MIDIRoute::deleted))
                result.emplace_back (text.c_str() + text.indexOf (": ") + 2);
        return result;
    }

    static void load (const Keys& keys)
    {
        Tarv::BIniFile file;
        for (const auto& [key, value] : keys)
            file.setString ("MIDI.routes", key, value);
        router().loadRoutes (file);
    }
};

TEST_F (RouteStorageTest, TheThreeFormsLoadToTheSameRoutes)
{
    const auto* xml =
        "<MIDIRoutes><Route Disabled='Y'><From Name='Keys' Type='in'/><To Name='Synth' Type='out'/>"
        "</Route><Other/><Route><From Name='Keys' Type='in'/><To Name='Bass' Type='out'/></Route>"
        "<Route><From Name='Keys' Type='in'/></Route></MIDIRoutes>";
    const auto* json = R"([{"src":{"name":"Keys","input":true},"dst":{"name":"Synth"},"disabled":true},)"
                       R"({"src":{"name":"Keys","input":true},"dst":{"name":"Bass","input":false}}])";

    load ({ { "In0", "Keys" },
            { "Out0", "Synth" },
            { "In1", "Keys" },
            { "Out1", "Bass" },
            { "In3", "Keys" },
            { "Out3", "Organ" },
            { "RouteList", json } });
    EXPECT_THAT (describeAll(), ElementsAre ("IN 'Keys' -> OUT 'Synth'", "IN 'Keys' -> OUT 'Bass'"));

    const auto expected = ElementsAre ("IN 'Keys' -> OUT 'Synth' disabled", "IN 'Keys' -> OUT 'Bass'");
    load ({ { "Routes", xml }, { "RouteList", "[]" } });
    EXPECT_THAT (describeAll(), expected);
    load ({ { "RouteList", json } });
    EXPECT_THAT (describeAll(), expected);

    load ({ { "In0", "Cl\xE9s" }, { "Out0", "Synth" } });
    EXPECT_THAT (describeAll(), ElementsAre ("IN 'Cl\u00E9s' -> OUT 'Synth'"));
}

TEST_F (RouteStorageTest, WhatCantBeReadLeavesNoRoutes)
{
    const auto* good = R"([{"src":{"name":"Keys","input":true},"dst":{"name":"Synth"}}])";
    for (const auto& keys : std::vector<Keys>{ {},
                                               { { "RouteList", "{}" } },
                                               { { "RouteList", "[{" } },
                                               { { "Routes", "<Other/>" }, { "RouteList", good } },
                                               { { "Routes", "" }, { "RouteList", good } },
                                               { { "In0", "Ke\"ys" }, { "Out0", "Synth" } } })
    {
        load ({ { "RouteList", good } });
        EXPECT_EQ (router().countActiveRoutes(), 1);
        load (keys);
        EXPECT_THAT (describeAll(), IsEmpty());
    }
}

TEST_F (RouteStorageTest, StoresWhatBelongsToTheUser)
{
    const auto* keys = in ("Keys");
    for (const auto& [name, flags] : std::vector<std::pair<const char*, uint32_t>>{
             { "Plain", 0 },
             { "Hidden", MIDIRoute::hidden },
             { "Never", MIDIRoute::nonPersistent | MIDIRoute::disabled },
             { "Enabled", MIDIRoute::nonPersistentUnlessDisabled },
             { "Disabled", MIDIRoute::nonPersistentUnlessDisabled | MIDIRoute::disabled } })
        connect (in ("Keys"), out (name))->setFlag (flags, true);
    connect (in ("Keys"), out ("Removed"))->remove();

    Tarv::BVar list;
    router().toJSON (list);
    const auto source = R"({"src":{"name":"Keys","input":true},"dst":{"name":)";
    EXPECT_EQ (list.toJSON (7), BString ("[") + source + R"("Plain","input":false}},)" + source
                                    + R"("Hidden","input":false},"hidden":true},)" + source
                                    + R"("Disabled","input":false},"disabled":true}])");
    EXPECT_EQ (keys->countRequesters(), 1 + 1 + 1);
}

TEST_F (RouteStorageTest, TellsWhatIsWrongWithADefinition)
{
    LogCapture errors;
    const auto read = [&] (const char* text)
    {
        const MIDIRoute route (Tarv::BVar::fromJSON (text), &errors);
        return errors.take();
    };
    EXPECT_THAT (read (R"({"src":{"name":"Keys"},"dst":{"name":"Synth"}})"), IsEmpty());
    EXPECT_THAT (read (R"({"src":{"name":"Keys"}})"),
                 ElementsAre ("1 invalid MIDI alias definition.", "1 invalid route definition."));
    EXPECT_THAT (read ("[]"), ElementsAre ("1 invalid route definition."));
}

// If both the old and the new routes use a port, it stays open.
TEST_F (RouteStorageTest, LoadingClosesNoPortThatIsStillUsed)
{
    manager.setStopped (false);
    plug (true, "Keys");
    plug (false, "Synth");
    connect (in ("Keys"), out ("Synth"));
    ASSERT_TRUE (waitFor ([&] { return family.isOpen (true, "Keys"); }));

    ControlRecorder recorder;
    load ({ { "In0", "Keys" }, { "Out0", "Synth" } });
    EXPECT_THAT (recorder.take(), IsEmpty());
    EXPECT_TRUE (family.receive ("Keys", { 0x90, 60, 1 }));
    EXPECT_THAT (family.takeSent ("Synth"), ElementsAre (Bytes{ 0x90, 60, 1 }));
}

} // namespace
