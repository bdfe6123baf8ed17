#include "engine/KsProject.h"

#include <gmock/gmock.h>
#include <string>
#include <vector>

using namespace Tr;
using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

struct Listener : KsProject::Listener
{
    Listener (std::vector<std::string>& allEvents, const char* ownName, int ownOrder) :
        events (allEvents),
        name (ownName),
        number (ownOrder)
    {
    }

    int order() const override { return number; }

    void presetSwitched (KsProject&, KsPreset& preset) override
    {
        events.push_back (name + preset.name.c_str() + (preset.isActive() ? " on" : " off"));
    }

    void closing (KsProject&) override { events.push_back (name + "closing"); }

    void closed (KsProject&) override { events.push_back (name + "closed"); }

    std::vector<std::string>& events;
    const std::string name;
    const int number;
};

} // namespace

TEST (KsProject, switchesItsPresetsOffBetweenClosingAndClosed)
{
    std::vector<std::string> events;
    Listener late (events, "late ", 60), early (events, "", 50);
    const auto project = std::make_shared<KsProject>();
    project->addListener (&late);
    project->addListener (&early);
    project->close (true);
    EXPECT_THAT (events, IsEmpty());

    project->open();
    const auto solo = project->addPreset ("Solo");
    project->addPreset ("solo");
    EXPECT_EQ (project->findPresetByName ("solo"), 1);
    EXPECT_EQ (project->findPresetByName ("SOLO"), -1);
    solo->setActive (true);
    solo->setActive (true);
    EXPECT_THAT (events, ElementsAre ("Solo on", "late Solo on"));

    events.clear();
    project->removeListener (&late);
    project->close (true);
    EXPECT_THAT (events, ElementsAre ("closing", "Solo off", "closed"));
    EXPECT_THAT (project->presets(), IsEmpty());

    // Other objects may still hold a preset of the closed project.
    solo->setActive (true);
    EXPECT_FALSE (solo->isActive());
    project->close (true);
    EXPECT_EQ (events.size(), 3u);
}
