#include "app/JUCEOEMApplication.h"

#include "app/MainThread.h"
#include "app/ProductLinks.h"
#include "app/Terminal.h"
#include "engine/KsMaster.h"
#include "foundation/AutoDelete.h"
#include "foundation/juce/JuceText.h"
#include "foundation/system/HotplugWatcher.h"
#include "foundation/system/WindowLookup.h"
#include "gui/toolkit/boxes/DialogBoxW.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"
#include "gui/toolkit/pictures/InstallPictures.h"

static juce::JUCEApplicationBase* createJUCEOEMApplication()
{
    return new JUCEOEMApplication();
}

int JUCEOEMApplication::run (int count, char** arguments)
{
    programAsTyped = arguments[0];
    createInstance = createJUCEOEMApplication;
    return main (count, const_cast<const char**> (arguments));
}

const juce::String JUCEOEMApplication::getApplicationName()
{
    return productName;
}

const juce::String JUCEOEMApplication::getApplicationVersion()
{
    return productVersion;
}

void JUCEOEMApplication::initialise (const juce::String&)
{
    MainThread::endOnSignals(); // again, because JUCE has replaced a handler
    platform::outliveDisplay (
        []
        {
            MainThread::limitEnd(); // now, because some functions of libX11 never return without a display
            MainThread::end ("its screen is gone, for example because the user has logged out");
        });

    installPictures();
    Tarv::setWindowFunctions ({ platform::childWindows, platform::describeWindow, platform::activateWindow });
    startHub();
    desktopWatcher = std::make_unique<platform::DesktopWatcher> (
        [] (platform::DesktopChange change) { Tr::HotplugWatcher::instance()->desktopChanged (change); });
    TarvLookAndFeel::ensureInstalled();
    mainWindow = std::make_unique<OEMWindow> (productName, *hub);
    lateEvents = std::make_unique<platform::LateEvents> (*mainWindow);
    mainWindow->startUp();

    // Start this thread last, because JUCE drops messages that come while it starts.
    tasks = std::thread (
        []
        {
            MainThread::work ([] (MainThread::Task task)
                              { juce::MessageManager::callAsync (std::move (task)); });
            MainThread::limitEnd(); // now, because the message loop may be waiting for a display that hangs
            juce::MessageManager::callAsync (
                []
                {
                    if (auto* application = getInstance())
                        application->systemRequestedQuit();
                });
        });
}

void JUCEOEMApplication::startHub()
{
    Tarv::BStringList words;
    for (const auto& word : getCommandLineParameterArray())
        words.list.add (Tarv::fromJuce (word));
    // Set this first, because the answers to some commands depend on whether there is a window.
    Tr::KsMaster::getInstance()->askUser =
        [] (const Tarv::BString& question, const std::function<void (bool)>& answered)
    {
        DialogBoxW::confirmAsync (Tarv::toJuce (question),
                                  [answered] (bool isConfirmed, const auto&) { answered (isConfirmed); });
    };
    const Terminal terminal; // shows errors in the commands where these were typed
    hub = std::make_unique<HubProgram> (words, programAsTyped, nullptr,
                                        [this] { mainWindow->setShown (true); });
}

void JUCEOEMApplication::shutdown()
{
    HubProgram::beginEnd();
    lateEvents.reset();
    mainWindow.reset();
    MainThread::end ("its window was closed");
    if (tasks.joinable())
        tasks.join();
    hub.reset();
    desktopWatcher.reset();
    Tarv::AutoDelete::deleteAll();
}

bool JUCEOEMApplication::backButtonPressed()
{
    return mainWindow != nullptr && mainWindow->backButtonPressed();
}
