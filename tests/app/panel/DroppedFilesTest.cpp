// ctest: address-only link=gui_test_support
#include "app/HubProgram.h"
#include "app/OEMWindow.h"
#include "foundation/ApplicationSettings.h"
#include "support/GuiTest.h"
#include "support/LogCapture.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>

TEST (DroppedFiles, importsDroppedFilesBeforeTheirPageWasEverOpen)
{
    const auto folder = std::filesystem::temp_directory_path();
    const auto make = [&] (const char* name)
    {
        std::ofstream (folder / name) << "[Project]\n";
        return (folder / name).string();
    };
    const auto settings = make ("KSPlayer.tkss");
    std::ofstream (settings) << "[Current]\nAutoStartAsked=1\n\n[KSProjects]\nProjects=[\""
                             << make ("old.tksp") << "\"]\n";

    HubProgram hub (toList ({ "-settings", settings }), "KSPlayer");
    OEMWindow window ("Tarv Network", hub);
    window.startUp();
    auto* target = dynamic_cast<juce::FileDragAndDropTarget*> (window.getContentComponent());
    ASSERT_NE (target, nullptr);
    LogCapture log;
    target->filesDropped ({ make ("one.tksp"), make ("two.tksp"), "/missing.tksp" }, 0, 0);
    EXPECT_THAT (log.take(), testing::Contains (testing::HasSubstr ("Not found: 1 of 3 files.")));
    const auto stored = Tarv::ApplicationSettings::getInstance()->getString ("KSProjects", "Projects");
    for (const char* name : { "old.tksp", "one.tksp", "two.tksp" })
        EXPECT_GE (stored.indexOf (name), 0) << stored;
    EXPECT_LT (stored.indexOf ("missing"), 0);
}
