#include "midi/virtual/ZMIDIFactory.h"

#include "foundation/ApplicationSettings.h"
#include "midi/ports/ManagerFixture.h"
#include "midi/ports/TypeCodes.h"
#include "midi/virtual/UserPorts.h"
#include "support/LogCapture.h"

#include <string>
#include <vector>

// The bus itself needs no JACK server.
namespace Tr
{

class VirtualPorts : public ManagerFixture
{
protected:
    VirtualPorts() : factory (*ZMIDIFactory::instance())
    {
        factory.setBusName ("Bus");
        factory.settleTime = 0;
        manager.addFactory (&factory);
        manager.setStopped (false);
    }

    ~VirtualPorts() override
    {
        while (ZMIDI_GetPortCount ("Bus") > 0)
            ZMIDI_RemovePort ("Bus", 0);
        delete &factory;
    }

    // "IN/OUT" of every port of the bus.
    static std::vector<std::string> onBus()
    {
        std::vector<std::string> result;
        ZMIDI_PORT port{};
        port.header = ZMIDI_PORT_HEADER;
        for (int i = 0; ZMIDI_GetPortInfo ("Bus", i, &port) == 0; ++i)
            result.push_back (std::string (port.inName) + "/" + port.outName);
        return result;
    }

    // What the family lists, without the words for the direction.
    std::vector<std::string> listed (bool isInput)
    {
        Tarv::BStringList names;
        factory.displayNames (isInput, names);
        std::vector<std::string> result;
        for (const auto& name : names.list)
            result.emplace_back (name.withoutSuffix (isInput ? " Virtual In" : " Virtual Out").c_str());
        return result;
    }

    ZMIDIFactory& factory;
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

    // A name that is too long is the same for every operation.
    EXPECT_TRUE (factory.addPortPair (longest, true));
    EXPECT_TRUE (factory.hasPortName (longest));
    EXPECT_EQ (listed (true), Names{ std::string (79, 'x') });
    Tarv::BStringList names;
    factory.nativeNames (true, names);
    EXPECT_TRUE (names.contains (std::string (31, 'x').c_str()));
    EXPECT_TRUE (factory.removePortByName (longest));
    EXPECT_EQ (onBus(), Names{});
}

TEST_F (VirtualPorts, areCountedByTheirNames)
{
    for (const auto* name : { "From Synth 1", "Synth 10", "Other" })
        ASSERT_TRUE (factory.addPortPair (name, true));
    ASSERT_TRUE (factory.addPort ("Synth one-way", "", true));

    const struct
    {
        const char* filter;
        int count;
    } cases[] = { { "synth 1", 1 }, { "Synth", 2 }, { "Synth one", 1 }, { "x", 0 }, { "", 4 } };

    for (const auto& test : cases)
        EXPECT_EQ (factory.listBusPorts (nullptr, "Bus", test.filter), test.count) << test.filter;
    EXPECT_EQ (factory.listBusPorts (nullptr, "Elsewhere", "Synth"), 0);
}

TEST_F (VirtualPorts, getOnlyTheSidesThatAreMissing)
{
    LogCapture log;
    EXPECT_TRUE (factory.addPort ("A", "", true));
    EXPECT_TRUE (factory.addPortPair ("A", true));
    EXPECT_TRUE (factory.addPortPair ("A", true));
    EXPECT_EQ (onBus(), (Names{ "A/", "/A" }));
    EXPECT_EQ (listed (true), Names{ "A" });
    EXPECT_EQ (listed (false), Names{ "A" });
    EXPECT_EQ (log.take(),
               (Names{ "3 Adding virtual MIDI IN port: 'A'", "3 Adding virtual MIDI OUT port: 'A'" }));

    // By name both go, and are no longer listed although the system may still know them.
    EXPECT_TRUE (factory.removePortByName ("A"));
    EXPECT_FALSE (factory.removePortByName ("A"));
    EXPECT_EQ (onBus(), Names{});
    ZMIDI_AddPort ("Bus", "A", "A", 0);
    factory.portsChanged();
    EXPECT_EQ (listed (true), Names{});

    // A failure is reported when asked for, and leaves no name behind.
    factory.setBusName (std::string (40, 'x').c_str());
    log.take();
    EXPECT_FALSE (factory.addPortPair ("B", false));
    EXPECT_EQ (log.take(), Names{});
    EXPECT_FALSE (factory.addPortPair ("B", true));
    EXPECT_EQ (log.take().size(), 1u);
    Tarv::BStringList names;
    factory.nativeNames (true, names);
    EXPECT_FALSE (names.contains ("B"));
}

TEST_F (VirtualPorts, canBeKeptAtANumber)
{
    LogCapture log;
    factory.addPortPair ("Other", true);
    EXPECT_TRUE (factory.setPortCount ("TarvNet", 3));
    EXPECT_EQ (onBus(), (Names{ "TarvNet 1/TarvNet 1", "TarvNet 2/TarvNet 2", "TarvNet 3/TarvNet 3" }));
    EXPECT_EQ (log.take().back(), "3 Now using 3 virtual MIDI ports.");
    EXPECT_TRUE (factory.setPortCount ("TarvNet", 3));
    EXPECT_EQ (log.take(), Names{});

    // The lowest free number is taken.
    EXPECT_TRUE (factory.removePortByName ("TarvNet 1"));
    EXPECT_TRUE (factory.setPortCount ("TarvNet", 3));
    EXPECT_EQ (onBus(), (Names{ "TarvNet 2/TarvNet 2", "TarvNet 3/TarvNet 3", "TarvNet 1/TarvNet 1" }));
    EXPECT_FALSE (factory.setPortCount ("", 3));
    EXPECT_TRUE (factory.setPortCount ("", -1));
    EXPECT_EQ (onBus(), Names{});
}

TEST_F (VirtualPorts, areOpenedWhereverTheyStandNow)
{
    for (const auto* name : { "A", "B", "C" })
        ASSERT_TRUE (factory.addPortPair (name, true));
    manager.refreshDeviceList (true);
    const auto output = manager.findDeviceIndex ("B Virtual Out", false);
    const auto gone = manager.findDeviceIndex ("A Virtual Out", false);
    ASSERT_GE (output, 0);

    // "A" goes, and nobody has looked at the list since.
    ASSERT_EQ (ZMIDI_RemovePort ("Bus", 0), 0);
    MIDIDeviceRequester requester;
    out ("A Virtual Out")->addRequester (&requester);
    out ("B Virtual Out")->addRequester (&requester);
    EXPECT_TRUE (manager.getDevice (output, false)->getState()->isOpen());
    EXPECT_FALSE (manager.getDevice (gone, false)->getState()->isOpen());
    ZMIDI_HANDLE handle = 0;
    EXPECT_EQ (ZMIDI_Connect ("Bus", 0, ZMIDI_SEND, nullptr, nullptr, &handle), ZMIDI_PORT_IN_USE);
    EXPECT_EQ (ZMIDI_Connect ("Bus", 1, ZMIDI_SEND, nullptr, nullptr, &handle), 0);

    // Removing a port closes it first.
    const auto port = manager.getDevice (output, false)->getState()->port;
    EXPECT_TRUE (port->isOpen());
    EXPECT_TRUE (factory.removePortByName ("B"));
    EXPECT_FALSE (port->isOpen());
}

TEST_F (VirtualPorts, ofTheUserComeWithTheProgram)
{
    Tarv::BStringList names;
    names.list = { "Mine", "Other" };
    UserPorts::write (names);
    UserPorts().beforeStartup();
    EXPECT_EQ (onBus(), (Names{ "Mine/Mine", "Other/Other" }));
}

} // namespace Tr
