#include "qtmnp/wire/NetMidiIdentity.h"

#include "netmidi/settings/LegacyNetSuffix.h"
#include "qtmnp/RawPeer.h"

#include <gtest/gtest.h>
#include <string>

using Tarv::BNetAddress;
using Tarv::BString;
using Tr::NetMidiIdentity;

namespace
{

NetMidiIdentity make (const char* name, const char* host, const char* device = "", const char* address = "")
{
    NetMidiIdentity identity;
    identity.name = name;
    identity.host = host;
    identity.device = device;
    if (*address != 0)
        identity.address = BNetAddress (BString (address));
    return identity;
}

} // namespace

TEST (NetMidiIdentity, TravelsAsTexts)
{
    NetMidiIdentity sent, received;
    sent.fillLocal();
    sent.device = "TarvBox 2";
    uint8_t bytes[1020];
    const int size = sent.serialize (bytes, sizeof bytes);
    received.address = BNetAddress::makeLocalhost (7);
    EXPECT_EQ (received.parse (bytes, size), size);
    EXPECT_EQ (received.address.port(), 7);
    received.address = {};
    EXPECT_TRUE (received == sent);
    EXPECT_EQ (sent.app, "Tarv Network");
    EXPECT_FALSE (sent.name.isEmpty());
    EXPECT_FALSE (sent.id.isEmpty());

    // Older programs append " - Net" to their names, which is removed. Missing texts become empty, whatever
    // was there before.
    const auto cut = toBytes (std::string_view ("Studio - Net\0App", 16));
    EXPECT_EQ (received.parse (cut.data(), 16), 16);
    EXPECT_TRUE (received ==
                 []
                 {
                     NetMidiIdentity expected;
                     expected.init ("Studio", "App", "");
                     return expected;
                 }());
    EXPECT_TRUE (Tr::wasLegacyNetSuffixSeen());
    EXPECT_EQ (Tr::stripLegacyNetSuffix ("Studio-Net"), "Studio-Net");

    // Names appear in lists, in questions and in the log. So they must be clean text.
    const auto hostile = toBytes ("two\nlines\xFF");
    received.parse (hostile.data(), static_cast<int> (hostile.size()));
    EXPECT_EQ (received.name, "two?lines\xC3\xBF");

    // Writing ends at the first text that doesn't fit.
    sent.name = BString (std::string (1019, 'x'));
    EXPECT_EQ (sent.serialize (bytes, sizeof bytes), 1020);
    sent.name = BString (std::string (1020, 'x'));
    EXPECT_EQ (sent.serialize (bytes, sizeof bytes), 0);
}

TEST (NetMidiIdentity, MatchesEntriesOfTheNameLists)
{
    struct Case
    {
        const char *name, *host, *text;
        bool expected;
    };

    for (const auto& [name, host, text, expected] : { Case{ "Synth", "studio", "studio", true },
                                                      { "Synth", "studio", "Synth", false },
                                                      { "Synth", "", "Synth", true },
                                                      { "Synth", "", "synth", false },
                                                      { "Synth", "", "Synth (Box)", true },
                                                      { "Synth", "", "Synth on Studio", true },
                                                      { "Synth", "", "Box 'Synth'", true },
                                                      { "Synth", "", "Box on 'Synth'", false },
                                                      { "Synth", "", "Synth 2", false },
                                                      { "Synth", "", "", false } })
        EXPECT_EQ (make (name, host).matchesName (text), expected) << name << ", " << host << ", " << text;
}

TEST (NetMidiIdentity, TellsWhereThePeerIs)
{
    struct Case
    {
        const char *name, *host, *device, *address, *expected;
    };

    for (const auto& [name, host, device, address, expected] :
         { Case{ "Synth", "studio", "", "10.0.0.1:5", "'studio' at 10.0.0.1" },
           { "Studio", "studio", "", "10.0.0.1:5", "10.0.0.1" },
           { "Studio - Net", "studio", "", "", "" },
           { "Box", "box7", "TarvBox 2", "10.0.0.1:5", "TarvBox 2 at 10.0.0.1" },
           { "Box", "box7", "Piano", "", "Piano 'box7'" },
           { "Box", "(None)", "(none)", "", "" } })
        EXPECT_EQ (make (name, host, device, address).getLocationText(), expected) << name;

    EXPECT_EQ (make ("Box", "", "", "[fe80::1]:5").getWebUrl(), "http://[fe80::1]/");
    EXPECT_EQ (make ("Box", "").getWebUrl(), "");
    auto dotted = make ("a.b", "");
    EXPECT_EQ (Tr::netMidiSettingsKey (dotted), "NetMIDI.a_b");
    dotted.id = "1.2";
    EXPECT_EQ (Tr::netMidiSettingsKey (dotted), "NetMIDI.a_b.1_2");
}

TEST (NetMidiIdentity, DescribesItself)
{
    auto identity = make ("Box", "box7", "TarvBox 2");
    identity.app = "Hub";
    identity.appVersion = "1.8";
    identity.id = "X1";
    identity.os = "Linux";
    identity.osVersion = "12";
    EXPECT_EQ (identity.describe(), "device:TarvBox 2 (box7) app:\"Hub 1.8\" id:X1 os:Linux 12");
    identity = make ("Box", "box7");
    identity.appVersion = "1.8";
    identity.osVersion = "12";
    EXPECT_EQ (identity.describe(), "appVersion:1.8 osVersion:12");
}
