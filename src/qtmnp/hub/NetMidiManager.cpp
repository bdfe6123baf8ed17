#include "qtmnp/hub/NetMidiManager.h"

#include "platform/lock.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;
using Tarv::BStringList;

namespace
{

int findMatch (const BStringList& list, const NetMidiIdentity& peer)
{
    const auto found = std::find_if (list.list.begin(), list.list.end(),
                                     [&] (const BString& entry) { return peer.matchesName (entry); });
    return found == list.list.end() ? -1 : static_cast<int> (found - list.list.begin());
}

} // namespace

bool NetMidiManager::setAllowAllConnections (bool on)
{
    const bool isChanged = allowAll.exchange (on) != on;
    connectionListeners.callNewestFirst ([on] (NetMidiConnectionListener& told)
                                         { told.allConnectionsAllowed (on); });
    return isChanged;
}

// --- Name lists ---------------------------------------------------------------------------------------

bool NetMidiManager::addTo (NameList kind, const NetMidiIdentity& peer)
{
    {
        const Lock hold (choicesLock);
        auto& list = this->*kind;
        if (findMatch (list, peer) >= 0)
            return false;
        list.list.add (peer.host.isEmpty() ? peer.name : peer.host);
    }
    tellNameLists();
    return true;
}

bool NetMidiManager::removeFrom (NameList kind, const NetMidiIdentity& peer)
{
    {
        const Lock hold (choicesLock);
        auto& list = this->*kind;
        if (! list.list.removeAt (findMatch (list, peer)))
            return false;
    }
    tellNameLists();
    return true;
}

void NetMidiManager::replace (NameList kind, const BStringList& contents)
{
    {
        const Lock hold (choicesLock);
        this->*kind = contents;
    }
    tellNameLists();
}

void NetMidiManager::tellNameLists()
{
    connectionListeners.callNewestFirst ([] (NetMidiConnectionListener& told) { told.nameListsChanged(); });
}

bool NetMidiManager::addToAcceptList (const NetMidiIdentity& peer)
{
    return addTo (&NetMidiManager::acceptList, peer);
}

bool NetMidiManager::removeFromAcceptList (const NetMidiIdentity& peer)
{
    return removeFrom (&NetMidiManager::acceptList, peer);
}

bool NetMidiManager::isInAcceptList (const NetMidiIdentity& peer) const
{
    const Lock hold (choicesLock);
    return findMatch (acceptList, peer) >= 0;
}

BStringList NetMidiManager::getAcceptList() const
{
    const Lock hold (choicesLock);
    return acceptList;
}

void NetMidiManager::setAcceptList (const BStringList& names)
{
    replace (&NetMidiManager::acceptList, names);
}

bool NetMidiManager::addToRejectList (const NetMidiIdentity& peer)
{
    return addTo (&NetMidiManager::rejectList, peer);
}

bool NetMidiManager::removeFromRejectList (const NetMidiIdentity& peer)
{
    return removeFrom (&NetMidiManager::rejectList, peer);
}

bool NetMidiManager::isInRejectList (const NetMidiIdentity& peer) const
{
    const Lock hold (choicesLock);
    return findMatch (rejectList, peer) >= 0;
}

BStringList NetMidiManager::getRejectList() const
{
    const Lock hold (choicesLock);
    return rejectList;
}

void NetMidiManager::setRejectList (const BStringList& names)
{
    replace (&NetMidiManager::rejectList, names);
}

// --- Passwords ----------------------------------------------------------------------------------------

NetMidiManager::Passwords NetMidiManager::getClientPasswords() const
{
    const Lock hold (choicesLock);
    return clientPasswords;
}

BString NetMidiManager::getClientPassword (const BString& server) const
{
    const Lock hold (choicesLock);
    const auto found = clientPasswords.find (server);
    return found == clientPasswords.end() ? BString() : found->second;
}

void NetMidiManager::setClientPasswords (const Passwords& passwords)
{
    const Lock hold (choicesLock);
    clientPasswords = passwords;
}

void NetMidiManager::setClientPassword (const BString& server, const BString& password)
{
    const Lock hold (choicesLock);
    if (password.isEmpty())
        clientPasswords.erase (server);
    else
        clientPasswords[server] = password;
}

} // namespace Tr
