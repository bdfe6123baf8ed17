#include "foundation/BStringList.h"
#include "foundation/CommandTable.h"
#include "foundation/ErrorMessageCallback.h"
#include "foundation/net/BNetWatcher.h"
#include "midi/master/KsMasterBase.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

#include <chrono>
#include <functional>
#include <thread>

// What users and scripts can have the own protocol do from a command line.

namespace Tr
{

using Tarv::BNetAddress;
using Tarv::BString;
using Tarv::Command;
using Tarv::CommandCall;

namespace
{

// Before that, the settings are still to be read and nothing is started.
bool isProgramRunning()
{
    return KsMasterBase::phase() >= KsMasterBase::running;
}

Command plain (const char* word, std::function<void()> action)
{
    return { word, false, [action] (const CommandCall&) { action(); } };
}

Command withValue (const char* word, const char* needed, std::function<void (const BString&)> action)
{
    return { word, true, [action] (const CommandCall& call) { action (call.value); },
             [word, needed] (const CommandCall&)
             { Tarv::logError ("BNetMIDI: The '%s' parameter requires %s parameter", word, needed); } };
}

void reportNoNumber (const CommandCall& call)
{
    Tarv::logError ("BNetMIDI: parameter '%s' requires a number parameter", call.command.c_str());
}

void switchFlakyMode (bool on)
{
    UDP_MIDI_Directory::isFlaky = on;
    Tarv::logWarning ("BNetMIDI: Flaky mode %s", on ? "ON" : "OFF");
}

} // namespace

void NetMidiManagerImpl::handleMasterCommand (Tarv::BStringList& arguments)
{
    const auto startWithProgram = [this] (bool on)
    {
        overrides.autoStart = true;
        setAutoStart (on);
    };
    const auto makeRoutes = [this] (bool on)
    {
        overrides.createRoutes = true;
        setCreateRoutes (on);
    };
    const auto allow = [this] (bool on)
    {
        overrides.allowAll = true;
        setAllowAllConnections (on);
    };
    const auto startNow = [this]
    {
        startDiscovery();
        startServer();
    };

    const std::vector<Command> commands = {
        plain ("netStart", [=] { isProgramRunning() ? startNow() : startWithProgram (true); }),
        plain ("netStop", [this] { masterShutdown(); }),
        plain ("netNoStart", [=] { startWithProgram (false); }),
        plain ("netRoutes", [=] { makeRoutes (true); }),
        plain ("netNoRoutes", [=] { makeRoutes (false); }),
        { "netPort", true, [this] (const CommandCall& call) { changePort (call); }, reportNoNumber },
        withValue ("netName", "a name",
                   [this] (const BString& name)
                   {
                       overrides.serverName = true;
                       setServerName (name);
                   }),
        withValue ("netPassword", "a password",
                   [this] (const BString& password)
                   {
                       overrides.serverPassword = true;
                       setServerPassword (password);
                   }),
        plain ("netAllowAll", [=] { allow (true); }),
        plain ("netNotAllowAll", [=] { allow (false); }),
        plain ("netAcceptAll", [this] { acceptWaitingSessions(); }),
        withValue ("netDisconnect", "a remote name",
                   [this] (const BString& name) { disconnectByName (name, {}); }),
        withValue ("netConnect", "a server",
                   [this] (const BString& name)
                   {
                       if (! connect (name))
                           Tarv::logError ("BNetMIDI: Remote Identity '%s' does not exist (and reconnect is "
                                           "not turned on)",
                                           name.c_str());
                   }),
        withValue ("netSendPassword", "a password",
                   [this] (const BString& password)
                   {
                       if (! submitPassword (password))
                           Tarv::logError ("BNetMIDI: No server is waiting for a password");
                   }),
        withValue ("netAddManualIP", "an IP/host",
                   [this] (const BString& text)
                   {
                       const BNetAddress host (text);
                       const bool isHost = host.hasAddress() || ! host.name.isEmpty();
                       if (! isHost || ! directory.addUnicastHost (host))
                           Tarv::logError ("BNetMIDI: Cannot add manual IP/host. Maybe it is already listed "
                                           "or it is part of the directly connected networks");
                   }),
        withValue ("netRemoveManualIP", "an IP/host",
                   [this] (const BString& text)
                   {
                       if (! directory.removeUnicastHost (BNetAddress (text)))
                           Tarv::logError ("BNetMIDI: Cannot remove manual IP/host, probably it's not listed "
                                           "in manual IPs");
                   }),
        withValue ("netConnectOrAccept", "a server",
                   [this] (const BString& name)
                   {
                       if (! connectOrAccept (name))
                           Tarv::logError ("BNetMIDI: Remote Identity '%s' does not exist or is not waiting "
                                           "for acceptance",
                                           name.c_str());
                   }),
        plain ("netIPChanged", [] { Tarv::BNetWatcher::getInstance()->triggerChange(); }),
        plain ("netFlaky", [] { switchFlakyMode (true); }),
        plain ("netFlakyOn", [] { switchFlakyMode (true); }),
        plain ("netFlakyOff", [] { switchFlakyMode (false); }),
    };
    Tarv::runCommands (arguments, commands);
}

void NetMidiManagerImpl::changePort (const CommandCall& call)
{
    int number = 0;
    if (! call.value.scanIntAt (&number, 0))
    {
        reportNoNumber (call);
        return;
    }
    if (number < 0 || number > 65535)
    {
        Tarv::logError ("BNetMIDI: Network port out of range: %d", number);
        return;
    }
    if (! isProgramRunning())
        overrides.port = true;

    // A running discovery starts anew even when its port stays.
    const bool wasRunning = isDiscoveryRunning();
    if (wasRunning)
        stopDiscovery();
    setPort (number);
    if (wasRunning)
    {
        std::this_thread::sleep_for (std::chrono::milliseconds (100));
        startDiscovery();
    }
}

} // namespace Tr
