// ctest: address-only link=gui_test_support
#include "app/panel/SettingsTransfer.h"

#include "engine/KsMaster.h"
#include "foundation/ApplicationSettings.h"
#include "gui/toolkit/boxes/BoxesOnScreen.h"

#include <csignal>
#include <sys/resource.h>

namespace
{

juce::File fileCalled (const char* name)
{
    return juce::File::getSpecialLocation (juce::File::userHomeDirectory)
        .getChildFile (juce::String::fromUTF8 (name));
}

void expectError()
{
    ASSERT_TRUE (support::waitForBox());
    EXPECT_EQ (support::frontBox()->getName(), "Tarv Network - Error");
    support::pressButton ("ok");
    ASSERT_TRUE (support::waitForNoBox());
}

} // namespace

TEST (SettingsTransfer, losesNothing)
{
    Tr::KsMaster::getInstance()->loadSettings();
    auto* settings = Tarv::ApplicationSettings::getInstance()->getSection ("Test");
    const auto exported = fileCalled ("André.tkss");
    settings->setString ("Name", "André");
    SettingsTransfer::exportSettingsTo (exported);
    const auto text = exported.loadFileAsString();
    EXPECT_TRUE (text.contains (juce::String::fromUTF8 ("André")));

    // A limit for the size of files plays a full disk.
    std::signal (SIGXFSZ, SIG_IGN);
    rlimit before{};
    getrlimit (RLIMIT_FSIZE, &before);
    const rlimit full{ 10, before.rlim_max };
    setrlimit (RLIMIT_FSIZE, &full);
    settings->setString ("Name", "Zoë");
    SettingsTransfer::exportSettingsTo (exported);
    setrlimit (RLIMIT_FSIZE, &before);
    EXPECT_EQ (exported.loadFileAsString(), text);
    expectError();

    fileCalled ("empty").create();
    fileCalled ("folder").createDirectory();
    const unsigned char picture[] = {
        0x89, 'P', 'N', 'G', '\r', '\n', 0x1a, '\n', 0, 0, 0, 13, '=', '[', 0xff
    };
    fileCalled ("picture").replaceWithData (picture, sizeof picture);
    for (const char* name : { "empty", "folder", "picture", "missing" })
    {
        SettingsTransfer::importSettingsFrom (fileCalled (name));
        EXPECT_EQ (settings->getString ("Name"), "Zoë") << name;
        expectError();
    }

    // An import doesn't change the folders that this computer has chosen for its files.
    auto* current = Tarv::ApplicationSettings::getInstance()->getSection ("Current");
    current->setString ("ExportSettingsLastDir", "/here");
    SettingsTransfer::importSettingsFrom (exported);
    EXPECT_EQ (settings->getString ("Name"), "André");
    EXPECT_EQ (current->getString ("ExportSettingsLastDir"), "/here");
}

// A script plays the file dialog of the desktop.
TEST (SettingsTransfer, givesTypedNamesTheEndingThatTheImportShows)
{
    Tr::KsMaster::getInstance()->loadSettings();
    const auto typed = fileCalled ("Tour 1.2"), file = fileCalled ("Tour 1.2.tkss");
    const auto dialog = fileCalled ("zenity");
    dialog.replaceWithText ("#!/bin/sh\necho '" + typed.getFullPathName() + "'\n", false, false, "\n");
    dialog.setExecutePermission (true);
    setenv ("PATH", (std::string (getenv ("HOME")) + ":" + getenv ("PATH")).c_str(), 1);
    unsetenv ("KDE_FULL_SESSION");

    SettingsTransfer transfer;
    transfer.exportSettings();
    EXPECT_TRUE (support::runUntil ([&] { return file.getSize() > 10; }));

    // The dialog has asked only about the typed name, which is free. So the program asks about the real one.
    for (const char* answer : { "no", "yes" })
    {
        file.replaceWithText ("old");
        transfer.exportSettings();
        ASSERT_TRUE (support::waitForBox());
        EXPECT_EQ (support::messageOf (*support::frontBox()),
                   "There is already a file \"Tour 1.2.tkss\".\nDo you want to replace it?");
        support::pressButton (answer);
        ASSERT_TRUE (support::waitForNoBox());
        support::runMessages();
        EXPECT_EQ (file.loadFileAsString() == "old", *answer == 'n');
    }
    EXPECT_FALSE (typed.exists());
}
