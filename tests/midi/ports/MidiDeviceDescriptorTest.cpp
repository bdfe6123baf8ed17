#include "midi/ports/MidiDeviceDescriptor.h"

#include "midi/ports/FakeFamily.h"
#include "midi/ports/MidiDeviceFactory.h"

#include <gmock/gmock.h>
#include <string>
#include <vector>

using namespace Tr;

namespace
{

struct Port
{
    const char* name;
    const char* portId = "";
    const char* interfaceId = "";
    int instance = 0;
    const char* manufacturer = "";
    bool isInput = true;

    MidiDeviceDescriptor* make() const
    {
        auto* port =
            new MidiDeviceDescriptor (nullptr, isInput, 0, name, portId, interfaceId, "", manufacturer);
        port->instance = instance;
        return port;
    }
};

TEST (MidiDeviceDescriptor, DisplayNamesAreUniqueAndSorted)
{
    struct Case
    {
        std::vector<Port> ports;
        std::vector<std::string> names;
    };

    const std::vector<Case> cases = {
        { { { "Synth" }, { "port b" }, { "Port A" } }, { "Port A", "port b", "Synth" } },
        { { { "Port 10" }, { "Port 9" } }, { "Port 9", "Port 10" } },
        { { { "USB MIDI", "", "one" }, { "USB MIDI", "", "two" } }, { "USB MIDI", "USB MIDI (2)" } },
        { { { "USB MIDI", "id", "one" }, { "USB MIDI", "id", "one" } }, { "USB MIDI 1", "USB MIDI 2" } },
        { { { "Keys", "b" }, { "keys", "a" }, { "KEYS", "c" } }, { "keys", "Keys (2)", "KEYS (3)" } },
        { { { "Port 1", "b" }, { "Port 01", "a" }, { "Port 1", "c" }, { "Port 01", "d" } },
          { "Port 01", "Port 01 (2)", "Port 1", "Port 1 (2)" } },
        { { { "Only" } }, { "Only" } },
        { {}, {} },
    };
    for (const auto& [ports, names] : cases)
    {
        MidiDeviceFactory::Descriptors list;
        for (const auto& port : ports)
            list.add (port.make());
        PortNumbers().assign ({ list.begin(), list.end() });

        std::vector<std::string> found;
        for (const auto* port : list)
            found.emplace_back (port->displayName().c_str());
        EXPECT_EQ (found, names);
    }
}

// Equal keyboards come and go. Each has its own identifier.
TEST (MidiDeviceDescriptor, APortKeepsItsNumberWhileOthersComeAndGo)
{
    const struct
    {
        const char *plugged, *names; // in the order of the identifiers
    } steps[] = {
        { "ab", "Keys | Keys (2)" },
        { "b", "Keys (2)" },
        { "ab", "Keys | Keys (2)" },
        { "abc", "Keys | Keys (2) | Keys (3)" },
        { "c", "Keys (3)" },
        { "cd", "Keys (3) | Keys" },
        { "acd", "Keys (2) | Keys (3) | Keys" },
        { "", "" },
        { "a", "Keys (2)" },
    };

    PortNumbers numbers;
    for (const auto& [plugged, names] : steps)
    {
        MidiDeviceFactory::Descriptors list;
        for (const auto* id = plugged; *id != 0; ++id)
            list.add (Port{ "Keys", std::string (1, *id).c_str() }.make());
        numbers.assign ({ list.begin(), list.end() });
        std::string found;
        for (const auto* port : list)
            found += (found.empty() ? "" : " | ") + std::string (port->displayName().c_str());
        EXPECT_EQ (found, names) << plugged;
    }
}

TEST (MidiDeviceDescriptor, RecognisesAPortThatWasSeenBefore)
{
    struct Case
    {
        Port a, b;
        bool same;
    };

    for (const auto& [a, b, same] :
         { Case{ { "Keys" }, { "Keys" }, true },
           { { "Keys" }, { "keys" }, false },
           { { "Keys", "", "", 1 }, { "Keys", "", "", 2 }, false },
           { { "Keys", "AB", "x", 1 }, { "Keys", "ab", "X", 2 }, true },
           { { "Keys", "1" }, { "Keys", "2" }, false },
           { { "Keys", "1" }, { "Keys" }, false },
           { { "Keys", "", "", 0, "A" }, { "Keys", "", "", 0, "B" }, false },
           { { "Keys", "", "", 0, "", true }, { "Keys", "", "", 0, "", false }, false } })
    {
        const std::unique_ptr<MidiDeviceDescriptor> first (a.make()), second (b.make());
        EXPECT_EQ (first->isSamePort (second.get()), same)
            << a.name << a.portId << " / " << b.name << b.portId;
    }
    EXPECT_FALSE (MidiDeviceDescriptor().isSamePort (nullptr));
}

TEST (MidiDeviceDescriptor, FindsTheOtherPortOfADevice)
{
    struct Case
    {
        Port a, b;
        bool strictly, loosely;
    };

    const auto output = [] (Port port)
    {
        port.isInput = false;
        return port;
    };
    for (const auto& [a, b, strictly, loosely] :
         { Case{ { "Keys In" }, output ({ "Keys Out" }), true, true },
           { { "Keys In" }, { "Keys Out" }, false, false }, // two inputs
           { { "Keys In", "", "x" }, output ({ "Keys Out", "", "y" }), true, true },
           { { "Keys", "", "x", 0, "A" }, output ({ "Keys", "", "x", 0, "B" }), false, false },
           { { "Keys", "", "", 1 }, output ({ "Keys", "", "", 2 }), false, false },
           { { "Keys A" }, output ({ "Keys B" }), false, true },
           { { "MIDIMATE II 1" }, output ({ "MIDIMATE II 2" }), true, true },
           { { "MIDIMATE II 1" }, output ({ "MIDIMATE II 1" }), false, false } })
    {
        const std::unique_ptr<MidiDeviceDescriptor> first (a.make()), second (b.make());
        EXPECT_EQ (first->matches (second.get(), true), strictly) << a.name << " / " << b.name;
        EXPECT_EQ (first->matches (second.get(), false), loosely) << a.name << " / " << b.name;
    }
}

TEST (MidiDeviceDescriptor, NamesTheTwoPortsOfADeviceAlike)
{
    const auto nameOf = [] (const char* a, const char* b)
    {
        const std::unique_ptr<MidiDeviceDescriptor> first (Port{ a }.make()), second (Port{ b }.make());
        return std::string (makeAliasDisplayName (first.get(), second.get()).c_str());
    };
    EXPECT_EQ (nameOf ("Keys In", "Keys Out"), "Keys");
    EXPECT_EQ (nameOf ("MIDIMATE II 1", "MIDIMATE II 2"), "MIDIMATE II 1");
    EXPECT_EQ (nameOf ("USB Keys A", "USB Keys B"), "USB Keys");
    EXPECT_EQ (nameOf ("Piano", "Drums"), "Piano");
    EXPECT_EQ (makeAliasDisplayName (nullptr, nullptr), "");
}

// Other threads may still read a descriptor when the program ends.
TEST (MidiDeviceDescriptor, KnowsTheCodeOfItsFamilyWhenThatHasGone)
{
    auto family = std::make_unique<FakeFamily> (0x444E4332);
    const MidiDeviceDescriptor port (family.get(), true, 0, "Keys");
    family.reset();
    EXPECT_EQ (port.typeCode(), 0x444E4332);
}

// Counts how often the ports are listed.
class CountingFamily : public FakeFamily
{
public:
    int enumerations = 0;

protected:
    void enumerate (bool isInput, Descriptors& list) override
    {
        enumerations += isInput;
        FakeFamily::enumerate (isInput, list);
    }
};

TEST (MidiDeviceFactory, EnumeratesAfterEachChangeAndOnlyThen)
{
    CountingFamily family;
    family.plug (true, "Keys");
    EXPECT_EQ (family.count (true), 1);
    family.count (true);
    family.markChanged();
    EXPECT_TRUE (family.takeChanged());
    family.count (false);
    EXPECT_EQ (family.enumerations, 1);

    family.plug (true, "Organ");
    EXPECT_TRUE (family.takeChanged());
    EXPECT_EQ (family.count (true), 2);
    EXPECT_EQ (family.familyName(), "Fake");
}

} // namespace
