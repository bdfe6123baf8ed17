// ctest: address-only link=gui_test_support
#include "app/ActivePresetsPersistence.h"

#include "engine/KsMaster.h"
#include "foundation/ApplicationSettings.h"
#include "support/GuiTest.h"

#include <fstream>

using Tr::KsMaster;

namespace
{

class ActivePresets : public testing::Test
{
protected:
    ActivePresets()
    {
        master.signedProjectsOnly = false;
        master.startUp (false);
    }

    ~ActivePresets() override { master.closeProject(); }

    // Opens a project. Its presets exist before other listeners are told of it, as presets from a file do.
    void open (const std::string& name)
    {
        struct Presets : Tr::KsMasterListener
        {
            void projectLoaded (const Tarv::BString&) override
            {
                for (const char* preset : { "Mute", "Solo", "Odd", "New" })
                    KsMaster::getInstance()->getProject()->addPreset (preset);
            }
        } presets;

        KsMaster::addMasterListener (&presets);

        const auto path = std::string (getenv ("HOME")) + "/" + name;
        std::ofstream (path) << "[Current]\nName=Song\n; End\n";
        ASSERT_TRUE (master.loadProject (path));
        file = path;
    }

    Tarv::ApplicationSettings::Section& states()
    {
        return *Tarv::ApplicationSettings::getInstance()->getSection (
            ActivePresetsPersistence::sectionOf (file));
    }

    bool isActive (const char* name)
    {
        const auto project = master.getProject();
        return project->presets()[static_cast<size_t> (project->findPresetByName (name))]->isActive();
    }

    void switchPreset (const char* name, bool isOn)
    {
        const auto project = master.getProject();
        project->presets()[static_cast<size_t> (project->findPresetByName (name))]->setActive (isOn);
    }

    KsMaster& master = *KsMaster::getInstance();
    ActivePresetsPersistence persistence;
    Tarv::BString file;
};

} // namespace

TEST_F (ActivePresets, comeBackWithTheirProject)
{
    open ("song.tksp");
    states().setString ("Mute", "1");
    states().setString ("Odd", "perhaps");
    ASSERT_TRUE (support::runUntil ([&] { return isActive ("Mute"); }));
    EXPECT_FALSE (isActive ("Odd"));

    // When the user switches a preset now, its new state is saved only if the settings had one before.
    switchPreset ("Mute", false);
    switchPreset ("New", true);
    EXPECT_FALSE (states().getBool ("Mute", true));
    EXPECT_FALSE (states().has ("New"));

    states().setBool ("Mute", true);
    master.closeProject(); // switches all off
    EXPECT_TRUE (states().getBool ("Mute", false));

    // The project is closed and opened again before the states were restored. Nothing is written meanwhile.
    open ("song.tksp");
    master.closeProject();
    open ("song.tksp");
    switchPreset ("Mute", true);
    switchPreset ("Mute", false);
    EXPECT_TRUE (states().getBool ("Mute", false));
    ASSERT_TRUE (support::runUntil ([&] { return isActive ("Mute"); }));
}
