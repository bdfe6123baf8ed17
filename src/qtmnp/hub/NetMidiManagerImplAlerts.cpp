#include "foundation/Alerts.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

// The questions to the user: may this client connect, and what is the password of that server?

namespace Tr
{

using Tarv::Alert;
using Tarv::BString;

namespace
{

constexpr char confirmId[] = "NetMIDIConfirm";
constexpr char passwordId[] = "NetMIDIEnterPassword";
constexpr char acceptAction[] = "netmidi.accept.";
constexpr char rejectAction[] = "netmidi.reject.";

// The page of the peer, where the user can look before he answers.
BString pageOf (const NetMidiIdentity& peer)
{
    return "500." + netMidiSettingsKey (peer);
}

BString keyBehind (const BString& action, const char* prefix)
{
    return action.startsWith (prefix) ? action.substring (BString (prefix).length()) : BString();
}

} // namespace

void NetMidiManagerImpl::refreshAlerts()
{
    auto* alerts = Tarv::Alerts::getExisting();
    if (alerts == nullptr)
        return;

    if (const auto session = server.findWaiting())
    {
        const auto client = session->getRemoteIdentity();
        Alert alert (confirmId);
        alert.title = "Accept Incoming Connection";
        alert.text = BString::format ("Do you want to allow the incoming network MIDI connection from '%s'?",
                                      client.peer.text().c_str());
        alert.addButton (acceptAction + netMidiSettingsKey (client), "Accept", Alert::None)
            .addButton (rejectAction + netMidiSettingsKey (client), "Reject", Alert::None)
            .addButton ("show." + pageOf (client), "Check", Alert::None);
        alert.excludedViews.list.add (pageOf (client));
        alerts->post (alert);
    }
    else
        alerts->remove (confirmId);

    for (const auto& client : getClients())
        if (client->getPasswordState().requested)
        {
            const auto target = client->getTarget();
            Alert alert (passwordId);
            alert.title = "Enter Password";
            alert.text = BString::format ("The network MIDI connection to '%s' requires a password.",
                                          target.identity.peer.text().c_str());
            alert.addButton ("show." + pageOf (target.identity), "Check", Alert::None)
                .addButton (rejectAction + netMidiSettingsKey (target.identity), "Cancel", Alert::None);
            alert.excludedViews.list.add (pageOf (target.identity));
            alerts->post (alert);
            return;
        }
    alerts->remove (passwordId);
}

// Other protocols have actions of the same form; their keys mean nothing here.
void NetMidiManagerImpl::onAlertAction (const BString& id, const BString& action)
{
    if (! action.startsWith ("netmidi."))
        return;

    const auto accepted = keyBehind (action, acceptAction);
    const auto rejected = keyBehind (action, rejectAction);
    if (id == passwordId)
    {
        for (const auto& client : getClients())
            if (client->getPasswordState().requested
                && netMidiSettingsKey (client->getTarget().identity) == rejected)
            {
                client->onError ("user disconnected on client");
                break;
            }
    }
    else
    {
        for (const auto& session : server.getSessions())
        {
            const auto client = session->getRemoteIdentity();
            const auto key = netMidiSettingsKey (client);
            if (! session->getProgress().requestReported || (key != accepted && key != rejected))
                continue;
            if (key == accepted)
                acceptClient (client.peer);
            else
                session->onError ("user disconnected on server");
            break;
        }
    }
    startAlertTimer();
}

} // namespace Tr
