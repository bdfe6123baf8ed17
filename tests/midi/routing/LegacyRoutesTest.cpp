#include "midi/routing/LegacyRoutes.h"

#include "foundation/ApplicationSettings.h"
#include "midi/routing/MIDIRouteSetsAuto.h"
#include "midi/routing/MIDIRouter.h"
#include "support/LogCapture.h"

#include <gmock/gmock.h>

using Tarv::ApplicationSettings;
using testing::Contains;
using testing::HasSubstr;

namespace
{

constexpr const char* storedRoute = R"([{"src":{"name":"Kept","input":true},"dst":{"name":"Synth"}}])";

class LegacyRoutes : public testing::Test
{
protected:
    LegacyRoutes()
    {
        for (const auto* name : { "MIDI.routes", "MIDI.routesets" })
            settings.removeSection (name);
    }

    // Restores the stored routes as the master's start does, and returns their number.
    int countStored()
    {
        EXPECT_EQ (Tr::MIDIRouter::instance()->countActiveRoutes(), 0);
        Tr::MIDIRouteSetsAuto::restoreRouteSet ("MIDI.routesets", "CurrentOutsideProject");
        const int count = Tr::MIDIRouter::instance()->countActiveRoutes();
        Tr::MIDIRouter::instance()->removeAllRoutes();
        return count;
    }

    ApplicationSettings& settings = *ApplicationSettings::getInstance();
    ApplicationSettings::Section& old = *settings.getSection ("MIDI.routes");
    LogCapture log;
};

} // namespace

TEST_F (LegacyRoutes, joinThoseOfToday)
{
    settings.getSection ("MIDI.routesets")->setString ("CurrentOutsideProject", storedRoute);
    old.setString ("In0", "Keys");
    old.setString ("Out0", "Synth");
    old.setString ("In1", "Kept");
    old.setString ("Out1", "Synth");
    old.setString ("In2", "Pads");
    old.setString ("Out2", "Drums");
    Tr::importLegacyRoutes ("MIDI.routesets", "CurrentOutsideProject");
    EXPECT_EQ (countStored(), 3);
    EXPECT_EQ (settings.findSection ("MIDI.routes"), nullptr);
    EXPECT_THAT (log.take(), Contains (HasSubstr ("2 legacy MIDI Routes have been imported")));

    // The import happens only once.
    Tr::importLegacyRoutes ("MIDI.routesets", "CurrentOutsideProject");
    EXPECT_EQ (countStored(), 3);
}

TEST_F (LegacyRoutes, stayWhereTheyAreWhenTheyCannotBeRead)
{
    settings.getSection ("MIDI.routesets")->setString ("CurrentOutsideProject", storedRoute);
    old.setString ("Routes", "<MIDIRoutes><Route");
    old.setString ("AdvancedRouter", "1");
    Tr::importLegacyRoutes ("MIDI.routesets", "CurrentOutsideProject");
    EXPECT_EQ (countStored(), 1);
    EXPECT_TRUE (old.has ("Routes"));
    EXPECT_TRUE (old.has ("AdvancedRouter"));
}
