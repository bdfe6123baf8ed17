#include "midi/virtual/ZMIDIFactory.h"

#include "foundation/ApplicationSettings.h"
#include "midi/ports/TypeCodes.h"
#include "midi/virtual/UserPorts.h"
#include "midi/virtual/VirtualPortsFixture.h"
#include "support/LogCapture.h"

#include <string>
#include <vector>

// All of this works without a JACK server.
namespace Tr
{

class VirtualPorts : public VirtualPortsFixture
{
protected:
    // Lists the names of all ports as "IN/OUT".
    std::vector<std::string> allPorts() const
    {
        std::vector<std::string> result;
        for (const auto& port : factory.listPorts())
            result.push_back (std::string (port.inName.c_str()) + "/" + port.outName.c_str());
        return result;
    }

    // Lists the ports as the family does, but without the words for the direction.
    std::vector<std::string> listed (bool isInput)
    {
        Tarv::BStringList names;
        factory.displayNames (isInput, names);
        std::vector<std::string> result;
        for (const auto& name : names.list)
            result.emplace_back (name.withoutSuffix (isInput ? " Virtual In" : " Virtual Out").c_str());
        return result;
    }
};

using Names = std::vector<std::string>;

TEST_F (VirtualPorts, haveNamesOfTheirOwn)
{
    const std::string longest = std::string (79, 'x') + "é"; // 81 bytes

    const struct
    {
        bool isInput;
        std::string name, expected;
    } cases[] = {
        { true, "", "" },
        { true, "To Piano", "Piano Virtual In" },
        { true, "From Piano", "From Piano Virtual In" },
        { false, "From Piano", "Piano Virtual Out" },
        { true, "Bus Virtual In", "Bus Virtual In" },
        { false, "Bus Virtual In", "Bus Virtual In Virtual Out" },
        { true, longest, std::string (79, 'x') + " Virtual In" },
    };

    for (const auto& test : cases)
        EXPECT_EQ (ZMIDIFactory::makePortName (test.isInput, test.name).c_str(), test.expected);

    // All operations shorten a long name in the same way.
    EXPECT_TRUE (factory.addPortPair (longest, true));
    EXPECT_TRUE (factory.hasPortName (longest));
    EXPECT_EQ (listed (true), Names{ std::string (79, 'x') });
    EXPECT_TRUE (factory.removePortByName (longest));
    EXPECT_EQ (allPorts(), Names{});
}

TEST_F (VirtualPorts, getOnlyTheSidesThatAreMissing)
{
    LogCapture log;
    EXPECT_TRUE (factory.addPort ("A", "", true));
    EXPECT_TRUE (factory.addPortPair ("A", true));
    EXPECT_TRUE (factory.addPortPair ("A", true));
    EXPECT_EQ (allPorts(), (Names{ "A/", "/A" }));
    EXPECT_EQ (listed (true), Names{ "A" });
    EXPECT_EQ (listed (false), Names{ "A" });
    EXPECT_EQ (log.take(),
               (Names{ "3 Adding virtual MIDI IN port: 'A'", "3 Adding virtual MIDI OUT port: 'A'" }));

    EXPECT_TRUE (factory.hasPortName ("A"));
    EXPECT_EQ (factory.findPort ("A", "A"), 0u);

    // If a port is removed by its name, both sides go.
    EXPECT_TRUE (factory.removePortByName ("A"));
    EXPECT_FALSE (factory.removePortByName ("A"));
    EXPECT_EQ (allPorts(), Names{});
    EXPECT_EQ (listed (true), Names{});

    log.take();
    EXPECT_FALSE (factory.addPortPair ("", false));
    EXPECT_EQ (log.take(), Names{});
    EXPECT_FALSE (factory.addPortPair ("", true));
    EXPECT_EQ (log.take().size(), 1u);
}

TEST_F (VirtualPorts, areOpenedByTheirNumber)
{
    for (const auto* name : { "A", "B", "C" })
        ASSERT_TRUE (factory.addPortPair (name, true));
    manager.refreshDeviceList();
    const auto output = manager.findDeviceIndex ("B Virtual Out", false);
    ASSERT_GE (output, 0);

    // The place of "B" has changed, and the list hasn't been refreshed since.
    ASSERT_TRUE (factory.removePortByNumber (factory.findPort ("A", "A")));
    MIDIDeviceRequester requester;
    out ("B Virtual Out")->addRequester (&requester);
    const auto port = manager.getDevice (output, false)->getState()->port;
    ASSERT_TRUE (port->isOpen());

    // Only one port object can be open at a time.
    LogCapture log;
    const std::shared_ptr<MidiDeviceBase> another = factory.createPort (*port->getDescriptor());
    EXPECT_FALSE (another->open());
    EXPECT_THAT (log.take(), // beside what the manager logs about "A"
                 testing::Contains ("3 Error opening virtual MIDI OUT device 'B Virtual Out':\r\n"
                                    "port seems to be in use already."));

    // Removing a port closes it first. After that it can't be opened any more, and no error is logged.
    EXPECT_TRUE (factory.removePortByName ("B"));
    EXPECT_FALSE (port->isOpen());
    log.take();
    EXPECT_FALSE (another->open());
    EXPECT_THAT (log.take(), testing::Not (testing::Contains (testing::HasSubstr ("Error"))));
}

// In the MIDI manager, the user's port and the last one have the same name. Several peers leave at once.
TEST_F (VirtualPorts, stayOpenWhenSimilarOnesAreRemoved)
{
    for (const auto* name : { "To Studio", "Stage", "Studio" })
        ASSERT_TRUE (factory.addPortPair (name, true));
    manager.refreshDeviceList();
    std::vector<std::shared_ptr<MidiDeviceBase>> ports;
    MIDIDeviceRequester requester;
    for (int i = 0; i < manager.countDevices (true); ++i)
        if (auto* entry = manager.getDevice (i, true); entry->getDescriptor()->nativeName == "To Studio")
        {
            in (entry->getDescriptor()->displayName().c_str())->addRequester (&requester);
            ports.push_back (entry->getState()->port);
        }
    ASSERT_EQ (ports.size(), 1u);
    ASSERT_TRUE (ports[0]->isOpen());
    for (const auto* name : { "Stage", "Studio" })
        EXPECT_TRUE (factory.removePortByName (name));
    EXPECT_TRUE (ports[0]->isOpen());
}

TEST_F (VirtualPorts, ofTheUserComeWithTheProgram)
{
    Tarv::BStringList names;
    names.list = { "Mine", "Other" };
    UserPorts::write (names);
    UserPorts().beforeStartup();
    EXPECT_EQ (allPorts(), (Names{ "Mine/Mine", "Other/Other" }));
}

} // namespace Tr
