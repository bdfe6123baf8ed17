#include "midi2/CIFixture.h"
#include "midi2/MIDICIProfileHandler.h"

namespace Tr
{

using testing::ElementsAre;
using testing::IsEmpty;
using State = MIDICIProfileState;

namespace
{

constexpr int peerMUID = 0x0ABCDEF;
const MIDICIProfileId one{ { 0x7E, 1, 2, 3, 4 } }, two{ { 0x7D, 1, 2, 3, 4 } };
const std::string toAll = "7F7F7F7F", oneText = "7E01020304", twoText = "7D01020304";

class ProfileConfiguration : public CIFixture
{
protected:
    ProfileConfiguration()
    {
        factory.work.runAndWait (
            [&]
            {
                auto& added = factory.addDeviceInfo (peerMUID);
                added.setIdentity ({ 1, 2, 3, 4, 0x0C, 512 });
                added.lastSeen = ciTime();
            });
    }

    MIDI2DeviceInfo& peer() { return *factory.findDeviceInfo (peerMUID); }

    // Sends a message from the peer, and returns the device's answers about profiles.
    std::vector<std::string> answers (const std::string& kind, const std::string& rest,
                                      const std::string& channel = "7F")
    {
        sent.take();
        family.receive ("Synth",
                        fromHex ("F07E" + channel + "0D" + kind + "01" + remoteMUID + own + rest + "F7"));
        family.receive ("Synth", fromHex ("F07E7F0D7202" + std::string (remoteMUID) + own + "03F7"));
        std::vector<std::string> result;
        for (auto event = sent.next(); event.substr (8, 2) != "73" && event != "nothing came";
             event = sent.next())
            if (event.substr (8, 2) != "70")
                result.push_back (event);
        return result;
    }

    std::string say (const std::string& kind, const std::string& channel, const std::string& to,
                     const std::string& rest) const
    {
        return "F07E" + channel + "0D" + kind + "01" + own + to + rest + "F7";
    }

    MIDI2Device& made = start ("Device", "Synth");
    const std::string own = muidOf (made);
};

} // namespace

TEST (ProfileState, channelsAndTheWholePort)
{
    struct Recorder : State::Listener
    {
        void enabledChanged (State& state, int channel, bool) override
        {
            note (state.isEnabledOn (channel) ? "on" : "off", channel);
        }

        void presenceChanged (State& state, int channel, bool) override
        {
            note (state.isPresentOn (channel) ? "there" : "gone", channel);
        }

        void note (const char* what, int channel) { events.push_back (what + std::to_string (channel)); }

        std::vector<std::string> events;
    } recorder;

    State state;
    state.listeners.add (&recorder);
    const auto change = [&] (bool result)
    {
        recorder.events.emplace_back (result ? "changed" : "same");
        return std::exchange (recorder.events, {});
    };
    EXPECT_THAT (change (state.setEnabled (3, true, true)), ElementsAre ("same"));
    EXPECT_THAT (change (state.setPresent (16, true, true)), ElementsAre ("same"));
    EXPECT_THAT (change (state.setPresent (127, true, true)), ElementsAre ("there127", "changed"));
    EXPECT_THAT (change (state.setEnabled (127, true, true)), ElementsAre ("on127", "changed"));
    EXPECT_THAT (change (state.setEnabled (3, true, true)),
                 ElementsAre ("there3", "off127", "on3", "changed"));
    EXPECT_THAT (change (state.setEnabled (3, true, true)), ElementsAre ("same"));
    EXPECT_THAT (change (state.setPresent (3, false, true)), ElementsAre ("gone3", "changed"));
    EXPECT_FALSE (state.isEnabledOn (3));

    EXPECT_EQ (one, (MIDICIProfileId{ { 0x7E, 1, 2, 3, 5 } })) << "The level makes no other profile.";
    EXPECT_NE (two, (MIDICIProfileId{ { 0x7D, 1, 2, 3, 5 } }));
}

TEST_F (ProfileConfiguration, tellsWhatItHas)
{
    EXPECT_THAT (answers ("20", ""), ElementsAre (say ("21", "7F", remoteMUID, "00000000")));
    factory.work.runAndWait (
        [&]
        {
            made.info.profiles.setProfile (2, true, one);
            made.info.profiles.setProfile (5, false, one);
            made.info.profiles.setProfile (5, true, two);
        });
    const auto onTwo = say ("21", "02", remoteMUID, "0100" + oneText + "0000");
    const auto onFive = say ("21", "05", remoteMUID, "0100" + twoText + "0100" + oneText);
    EXPECT_THAT (answers ("20", ""), ElementsAre (onTwo, onFive, say ("21", "7F", remoteMUID, "00000000")));
    EXPECT_THAT (answers ("20", "", "05"), ElementsAre (onFive));

    // If a peer can't receive all profiles, it gets those that are enabled.
    factory.work.runAndWait ([&] { peer().setIdentity ({ 1, 2, 3, 4, 0x0C, 25 }); });
    EXPECT_THAT (answers ("20", "", "05"),
                 ElementsAre (say ("21", "05", remoteMUID, "0100" + twoText + "0000")));
}

TEST_F (ProfileConfiguration, letsOthersSwitch)
{
    factory.work.runAndWait ([&] { made.info.profiles.setProfile (2, false, one); });
    const auto nak = say ("7F", "7F", remoteMUID, "");
    EXPECT_THAT (answers ("22", oneText, "02"), ElementsAre (say ("24", "02", toAll, oneText)));
    EXPECT_THAT (answers ("22", oneText, "02"), ElementsAre (say ("24", "02", toAll, oneText)))
        << "without a change";
    EXPECT_THAT (answers ("23", oneText, "02"), ElementsAre (say ("25", "02", toAll, oneText)));
    EXPECT_THAT (answers ("22", oneText, "03"), ElementsAre (say ("25", "03", toAll, oneText)))
        << "not there";
    EXPECT_THAT (answers ("22", twoText, "02"), ElementsAre (nak));
    EXPECT_THAT (answers ("22", "0000000102", "02"), ElementsAre (nak));
    EXPECT_THAT (answers ("22", "7E010203", "02"), ElementsAre (nak));
    EXPECT_THAT (answers ("2F", oneText + "02000000" + "0102"), IsEmpty());
    EXPECT_EQ (ask ([&] { return made.info.profiles.find (one)->getData(); }), (Bytes{ 1, 2 }));
    EXPECT_THAT (answers ("2F", oneText + "03000000" + "0102"), ElementsAre (nak));

    run ({ "-midi2SetCiIds", "Device", "1", "1", "1", "1" });
    factory.work.runAndWait (
        [&]
        {
            auto identity = made.info.getIdentity();
            identity.category = 0;
            made.info.setIdentity (identity);
        });
    EXPECT_THAT (answers ("22", oneText, "02"), ElementsAre (nak)) << "It no longer offers profiles.";
    EXPECT_THAT (answers ("24", twoText, "02"), IsEmpty())
        << "A report is taken, even of an unknown profile.";
    EXPECT_EQ (ask ([&] { return peer().profiles.getProfiles().size(); }), 0u);
}

TEST_F (ProfileConfiguration, asksRemoteDevicesForTheirs)
{
    auto& handler = made.getProfileConfiguration();
    factory.work.runAndWait (
        [&]
        {
            peer().profiles.setProfile (1, true, two); // gone since then
            handler.remoteDeviceDiscovered (peer(), true);
            handler.remoteDeviceDiscovered (peer(), false);
        });
    EXPECT_EQ (next (sent, "20"), say ("20", "7F", remoteMUID, ""));
    ciClockOffset += 1;
    EXPECT_THAT (answers ("21", "0100" + oneText + "0000", "04"), IsEmpty());
    EXPECT_THAT (answers ("21", "0000" + std::string ("0100") + oneText), IsEmpty());
    EXPECT_THAT (answers ("21", "0100" + oneText + "00"), ElementsAre (say ("7F", "7F", remoteMUID, "")))
        << "a byte short";
    EXPECT_EQ (ask ([&] { return peer().profiles.getProfiles().size(); }), 2u);

    ciClockOffset += 3100;
    factory.work.runAndWait ([&] { handler.discoveryTick(); });
    EXPECT_EQ (ask ([&] { return peer().profiles.find (two); }), nullptr);
    EXPECT_TRUE (ask ([&] { return peer().profiles.find (one)->isEnabledOn (4); }));
    EXPECT_THAT (answers ("21", "0100" + oneText + "0000", "04"),
                 ElementsAre (say ("7F", "7F", remoteMUID, "")))
        << "This reply wasn't requested.";

    // If what is known of a remote device is changed, the change is sent to that device.
    factory.work.runAndWait ([&] { peer().profiles.find (one)->setEnabled (4, false, true); });
    EXPECT_EQ (next (sent, "23"), say ("23", "04", remoteMUID, oneText));
}

} // namespace Tr
