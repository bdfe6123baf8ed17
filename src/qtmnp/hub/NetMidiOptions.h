#pragma once

#include "foundation/BString.h"
#include "foundation/BStringList.h"
#include "foundation/BXmlElement.h"
#include "netmidi/settings/OwnPort.h"

#include <map>
#include <optional>

namespace Tr
{

// What the settings file keeps about the program's own network protocol, in one XML element. See
// NetMidiManager for the meaning of the values.
struct NetMidiOptions
{
    // Also the name of the section in the file.
    static constexpr char elementName[] = "QTConductorNetwork";

    bool autoStart = true;
    bool createRoutes = true;
    bool allowAll = false;
    int port = qtmnp::usualPort;
    Tarv::BString serverName;
    Tarv::BString serverPassword;
    Tarv::BStringList acceptList, rejectList;
    std::map<Tarv::BString, Tarv::BString> clientPasswords; // by the names of the servers

    // The names of the peers to connect again: those that called this computer, and those that it called.
    Tarv::BStringList clients, servers;

    Tarv::BStringList manualHosts, excludedNetworks;
};

// Default values aren't written, and missing ones are read as their defaults. The default name is that of the
// computer. Passwords are encrypted.
Tarv::BXmlElement writeOptions (const NetMidiOptions&);

// Reads this element or one of its children. Empty if none of them is the one with the options. If the server
// password is damaged, logs an error and returns a random one, so call this once each time the options are
// loaded.
std::optional<NetMidiOptions> readOptions (const Tarv::BXmlElement&);

} // namespace Tr
