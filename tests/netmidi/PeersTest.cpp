#include "netmidi/Peers.h"

#include "foundation/BVar.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace Tr
{

using Tarv::BNetAddress;
using Tarv::BString;

namespace
{

// "10.0.0.1", or a host name that nobody is asked for.
Peers::Places at (const std::string& place)
{
    Peers::Places places;
    BNetAddress address;
    if (place.ends_with (".local"))
        address.name = place;
    else if (! place.empty())
        address = BNetAddress (BString (place));
    if (! place.empty())
        places.add (address);
    return places;
}

struct Seen
{
    std::string name, id, place;
    bool isHere = true;
};

} // namespace

TEST (Peers, knowWhoIsWho)
{
    const struct
    {
        const char* what;
        std::vector<Seen> known;
        Seen newcomer;
        const char* text;
    } cases[] = {
        { "the first", {}, { "Studio", "a", "10.0.0.1" }, "Studio" },
        { "this computer's name", {}, { "hub", "a", "10.0.0.1" }, "hub 2" },
        { "one name, two ids", { { "Studio", "a", "10.0.0.1" } }, { "Studio", "b", "10.0.0.1" }, "Studio 2" },
        { "a third",
          { { "Studio", "a", "10.0.0.1" }, { "Studio", "b", "10.0.0.2" } },
          { "Studio", "c", "10.0.0.3" },
          "Studio 3" },
        { "moved", { { "Studio", "a", "10.0.0.1" } }, { "STUDIO", "a", "10.0.0.9" }, "Studio" },
        { "another protocol of the same computer",
          { { "Studio", "a", "10.0.0.1" } },
          { "Studio", "", "10.0.0.1" },
          "Studio" },
        { "a protocol without dots",
          { { "Studio 2.0", "a", "10.0.0.1" } },
          { "Studio 2-0", "", "10.0.0.1" },
          "Studio 2.0" },
        { "a protocol with shorter names",
          { { "A synthesizer on the left side of the stage, near the stairs and the door", "a",
              "10.0.0.1" } },
          { "A synthesizer on the left side of the stage, near the stairs an", "", "10.0.0.1" },
          "A synthesizer on the left side of the stage, near the stairs and the door" },
        { "the same over IPv6, and nobody who is away",
          { { "Studio", "a", "10.0.0.1" }, { "Studio", "", "10.0.0.2", false } },
          { "Studio", "", "fd66::1" },
          "Studio" },
        { "two over IPv6", { { "Studio", "a", "fd66::2" } }, { "Studio", "", "fd66::1" }, "Studio 2" },
        { "the same by its host name",
          { { "Studio", "a", "studio.local" } },
          { "Studio", "", "Studio.local" },
          "Studio" },
        { "remembered, without an address yet",
          { { "Studio", "a", "10.0.0.1" } },
          { "Studio", "", "studio.local" },
          "Studio" },
        { "two mixers", { { "SQ", "", "10.0.0.1" } }, { "SQ", "", "10.0.0.2" }, "SQ 2" },
        { "a mixer with a new address", { { "SQ", "", "10.0.0.1", false } }, { "SQ", "", "10.0.0.2" }, "SQ" },
        { "somebody with an id is no absent mixer",
          { { "SQ", "", "10.0.0.1", false } },
          { "SQ", "a", "10.0.0.2" },
          "SQ 2" },
        { "a stranger with the name of one that is off",
          { { "Studio", "a", "10.0.0.1", false } },
          { "Studio", "x", "10.0.0.2" },
          "Studio 2" },
        { "nobody", {}, { "", "a", "10.0.0.1" }, "" },
    };

    for (const auto& [what, known, newcomer, text] : cases)
    {
        Peers peers;
        peers.setOwnName ("Hub");
        std::vector<PeerKey> keys;
        std::vector<Peers::Sighting> sightings;
        for (const auto& [name, id, place, isHere] : known)
        {
            keys.push_back (peers.find (name, id, at (place)));
            auto sighting = peers.see (keys.back(), at (place));
            if (isHere)
                sightings.push_back (std::move (sighting));
        }
        const auto key = peers.find (newcomer.name, newcomer.id, at (newcomer.place));
        EXPECT_EQ (key.text(), text) << what;
        EXPECT_EQ (peers.find (newcomer.name, newcomer.id, at (newcomer.place)), key) << what;
    }
}

// Two computers that were set up from one copy say the same of themselves.
TEST (Peers, tellCopiesByTheirPlaces)
{
    Peers peers;
    const auto first = peers.find ("Pi", "a", at ("10.0.0.1"));
    const auto second = peers.addAnother ("Pi", "a", at ("10.0.0.2"));
    EXPECT_EQ (second.text(), "Pi 2");
    EXPECT_EQ (peers.find ("Pi", "a", at ("10.0.0.2")), second);
    EXPECT_EQ (peers.find ("Pi", "a", at ("10.0.0.3")), first);
}

TEST (Peers, forgetStrangersAndRememberFriends)
{
    Peers peers;
    {
        const auto friendly = peers.find ("Studio", "a", {});
        peers.remember (friendly);
        const auto stranger = peers.find ("Studio", "b", {});
        EXPECT_EQ (stranger.text(), "Studio 2");
        EXPECT_TRUE (peers.hasConnected ("Studio", "a"));
        EXPECT_FALSE (peers.hasConnected ("Studio", "b"));
    }
    EXPECT_EQ (peers.find ("Studio", "c", {}).text(), "Studio 2");

    // After a restart everybody has the text of before, whoever comes first.
    for (int i = 0; i < 250; ++i)
        peers.remember (peers.find ("Studio", BString::format ("guest %d", i), {}));
    const auto text = peers.find ("Studio", "guest 249", {}).text();
    Peers later;
    later.setOwnName (text);
    later.fromJSON (peers.toJSON());
    EXPECT_EQ (later.toJSON().getCount(), 200);
    EXPECT_EQ (later.find ("Studio", "guest 249", {}).text(), text);
    EXPECT_NE (later.find ("Studio", "somebody new", {}).text(), text);
}

// It may have got a number by mistake, once.
TEST (Peers, areTheOneWithoutANumberFirst)
{
    Peers peers;
    peers.fromJSON (Tarv::BVar::fromJSON (R"([{"Key":"Studio 2","Name":"Studio","Id":""},)"
                                          R"({"Key":"Studio","Name":"Studio","Id":"a"}])"));
    EXPECT_EQ (peers.find ("Studio", "", at ("fd66::1")).text(), "Studio");
}

// A mere name, typed or from an older file.
TEST (Peers, giveANameToTheFirstWhoBearsIt)
{
    Peers peers;
    const auto waiting = peers.find ("Studio", "stranger", at ("10.0.0.9"));
    const auto expected = peers.expect ("studio");
    EXPECT_NE (expected, waiting);
    EXPECT_EQ (peers.expect ("studio"), expected);
    EXPECT_EQ (peers.find ("Studio", "stranger", at ("10.0.0.9")), waiting);
    EXPECT_EQ (peers.find ("Studio", "a", at ("10.0.0.1")), expected);
    EXPECT_NE (peers.find ("Studio", "b", at ("10.0.0.2")), expected);
    EXPECT_EQ (peers.find ("Studio", "a", at ("10.0.0.3")), expected);
    EXPECT_FALSE (peers.expect (""));
}

} // namespace Tr
