#include "midi/ports/PortNames.h"

#include <gmock/gmock.h>

using namespace Tr;
using Tarv::BString;

namespace
{

struct Case
{
    const char* name;
    const char* expected;
};

TEST (PortNames, StripsTheNumberOfNamesThatAppearTwice)
{
    for (const auto& [name, expected] : { Case{ "2- USB MIDI", "USB MIDI" },
                                          { "12 - Keys", "Keys" },
                                          { "3 - 4", "4" },
                                          { "2- ", "" },
                                          { "2-", "2-" },
                                          { "2-USB MIDI", "2-USB MIDI" },
                                          { "2  - Keys", "2  - Keys" },
                                          { "123", "123" },
                                          { "- Keys", "- Keys" } })
        EXPECT_EQ (stripNumberPrefix (name), BString (expected)) << name;
}

TEST (PortNames, BaseNameHasNoWordsOfDirection)
{
    for (const auto& [name, expected] : { Case{ "From USB MIDI 1", "USB MIDI 1" },
                                          { "2- Keys In 2", "Keys 2" },
                                          { "keys input", "keys" },
                                          { "To Synth", "Synth" },
                                          { "Synth Output", "Synth" },
                                          { "Synth OUT 10", "Synth 10" },
                                          { "12345", "12345" },
                                          { "Within", "Within" } })
        EXPECT_EQ (baseName (name), BString (expected)) << name;
}

TEST (PortNames, CommonPartOfTheTwoPortsOfADevice)
{
    struct Pair
    {
        const char *a, *b, *expected;
    };

    for (const auto& [a, b, expected] :
         { Pair{ "USB Keys In", "USB Keys Out", "USB Keys" },
           { "Port 1", "Port 2", "" },
           { "Same", "Same", "Same" },
           { "3- Same", "Same", "Same" },
           { "Klavier \xC3\xA4 In", "Klavier \xC3\xA4 Out", "Klavier \xC3\xA4" },
           { "Piano", "Drums", "" },
           { "X", "Y", "" },
           { "", "Piano", "" } })
        EXPECT_EQ (commonNamePart (a, b), BString (expected)) << a << " / " << b;
}

TEST (PortNames, KnowsDevicesByName)
{
    EXPECT_EQ (partnerName ("MIDIMATE II [2] Out"), "MIDIMATE II [1] Out");
    EXPECT_EQ (partnerName ("MIDIMATE II Port 1"), "MIDIMATE II Port 2");
    EXPECT_EQ (partnerName ("midimate ii 1"), "");

    for (const auto* name : { "USB MIDI Interface", "Delta 1010 MIDI", "TarvBox DIN 1" })
        EXPECT_TRUE (isKnownInterfaceName (name)) << name;
    for (const auto* name : { "usb midi", "Delta 44", "My USB MIDI", "" })
        EXPECT_FALSE (isKnownInterfaceName (name)) << name;
}

} // namespace
