#include "qtmnp/hub/NetMidiOptions.h"

#include "foundation/ErrorMessageCallback.h"
#include "foundation/Random.h"
#include "foundation/crypto/StoredPassword.h"
#include "netmidi/settings/LegacyNetSuffix.h"
#include "qtmnp/wire/NetMidiIdentity.h"

namespace Tr
{

using Tarv::BString;
using Tarv::BStringList;
using Tarv::BXmlElement;

namespace
{

void addList (BXmlElement& element, const char* list, const char* item, const BStringList& texts)
{
    if (! texts.list.isEmpty())
        element.addChildrenWithText (list, item, texts);
}

BStringList getList (const BXmlElement& element, const char* list, const char* item)
{
    BStringList texts;
    element.getChildrenText (list, item, &texts);
    return texts;
}

BStringList getNames (const BXmlElement& element, const char* list, const char* item)
{
    auto names = getList (element, list, item);
    stripLegacyNetSuffixes (names);
    return names;
}

// Returns 0, which stands for any free port, if the text isn't a port number.
int parsePort (const BString& text)
{
    int port = 0;
    const bool isNumber = text.scanInt (&port, 0, true) >= 1;
    return isNumber && port >= 0 && port <= 65535 ? port : 0;
}

BString parseServerPassword (const BString& stored)
{
    const auto password = Tarv::decryptStoredPassword (stored);
    if (stored.isEmpty() || ! password.isEmpty())
        return password;

    // Uses a random password, because with an empty one any device could connect.
    Tarv::logError ("The stored server password can't be read. Nobody can connect to this computer "
                    "until you set a new one.");
    BString random;
    for (int i = 0; i < 4; ++i)
        random += BString::hex32 (static_cast<int> (Tarv::random32()), 8);
    return random;
}

} // namespace

BXmlElement writeOptions (const NetMidiOptions& options)
{
    BXmlElement element (NetMidiOptions::elementName);
    if (! options.autoStart)
        element.setBoolAttribute ("AutoStart", false);
    if (! options.createRoutes)
        element.setBoolAttribute ("CreateRoutes", false);
    if (options.allowAll)
        element.setBoolAttribute ("AllowAllConnections", true);
    if (options.port != qtmnp::usualPort)
        element.setAttribute ("Port", BString::fromInt (options.port));
    if (! (options.serverName == cachedLocalHostName()))
        element.setAttribute ("ServerName", options.serverName);
    if (! options.serverPassword.isEmpty())
        element.setAttribute ("ServerPassword", Tarv::encryptStoredPassword (options.serverPassword));

    addList (element, "AcceptList", "Client", options.acceptList);
    addList (element, "RejectList", "Client", options.rejectList);

    BStringList passwords;
    for (const auto& [name, password] : options.clientPasswords)
        if (! name.isEmpty() && ! password.isEmpty())
            passwords.list.add (name + ":" + Tarv::encryptStoredPassword (password));
    addList (element, "ClientPasswords", "Server", passwords);

    addList (element, "OpenConnectionsFromClients", "Client", options.clients);
    addList (element, "OpenConnectionsToServers", "Server", options.servers);
    addList (element, "ManualIPs", "Host", options.manualHosts);
    addList (element, "ExcludedBroadcastAddresses", "IP", options.excludedNetworks);
    return element;
}

std::optional<NetMidiOptions> readOptions (const BXmlElement& given)
{
    constexpr auto* name = NetMidiOptions::elementName;
    const auto* element = given.name.equals (name, true) ? &given : given.findChild (name);
    if (element == nullptr)
        return {};

    NetMidiOptions options;
    options.autoStart = element->getBoolAttribute ("AutoStart", true);
    options.createRoutes = element->getBoolAttribute ("CreateRoutes", true);
    options.allowAll = element->getBoolAttribute ("AllowAllConnections", false);
    if (const auto* const port = element->findAttribute ("Port"))
        options.port = parsePort (*port);
    options.serverName = element->getAttribute ("ServerName", cachedLocalHostName());
    options.serverPassword = parseServerPassword (element->getAttribute ("ServerPassword"));

    options.acceptList = getNames (*element, "AcceptList", "Client");
    options.rejectList = getNames (*element, "RejectList", "Client");
    for (const auto& entry : getList (*element, "ClientPasswords", "Server").list)
        if (const int end = entry.lastIndexOfChar (':'); end > 0) // names can contain colons too
            if (const auto server = stripLegacyNetSuffix (entry.substring (0, end)); ! server.isEmpty())
                options.clientPasswords[server] = Tarv::decryptStoredPassword (entry.substring (end + 1));

    options.clients = getNames (*element, "OpenConnectionsFromClients", "Client");
    options.servers = getNames (*element, "OpenConnectionsToServers", "Server");
    options.manualHosts = getList (*element, "ManualIPs", "Host");
    options.excludedNetworks = getList (*element, "ExcludedBroadcastAddresses", "IP");
    return options;
}

} // namespace Tr
