#pragma once

#include "foundation/BString.h"
#include "qtmnp/discovery/NetMidiDirectoryListener.h"
#include "qtmnp/hub/ConnectionListing.h"
#include "qtmnp/session/ClientConnection.h"
#include "qtmnp/session/TCP_MIDI_Server.h"

#include <memory>
#include <mutex>
#include <vector>

namespace Tr
{

class NetMidiManagerImpl;

// The server of the manager: decides who may connect, and remembers who was connected. Peers are known by
// their names, whose letter case counts.
class NetMidiServer : public TCP_MIDI_Server, public NetMidiDirectoryListener
{
public:
    explicit NetMidiServer (NetMidiManagerImpl& owner);
    ~NetMidiServer() override;

    using Session = std::shared_ptr<ClientConnection>;

    bool setPassword (const Tarv::BString&); // False when it is the same. Empty: none is asked for.
    Tarv::BString getPassword() const;

    // Clients that may come back without a question.
    std::vector<Tarv::BString> getRememberedClients() const;
    bool isRemembered (const Tarv::BString& name) const;
    bool rememberClient (const Tarv::BString& name); // False when it is there already.
    bool forgetClient (const Tarv::BString& name);   // False when it was not there.

    bool acceptSession (const NetMidiIdentity&) override;
    bool acceptByName (const Tarv::BString& name);

    SessionState sessionState (const ClientConnection&) const;
    SessionState sessionStateByName (const Tarv::BString& name) const;

    // Whether a client of that name is connected from the same computer.
    bool hasSessionFrom (const NetMidiIdentity&) const;

    // Ignoring case; rather one that has told its capabilities. Null when there is none.
    Session findSessionByName (const Tarv::BString& name) const;

    void onDirectoryChanged() override;

protected:
    bool requiresPassword (const NetMidiIdentity&) override;
    PasswordCheck checkPassword (const NetMidiIdentity&, const Tarv::BString& given) override;
    void onSessionRequest (ClientConnection&, const NetMidiIdentity&, bool repeated) override;
    qResult createPorts (ClientConnection&, const NetMidiIdentity&, uint8_t commonCapabilities,
                         std::shared_ptr<MIDI_Port>& port) override;
    void onSessionEstablished (ClientConnection&, const NetMidiIdentity&) override;
    void onClientDisconnected (ClientConnection&, const NetMidiIdentity&,
                               const Tarv::BString& reason) override;

private:
    NetMidiManagerImpl& manager;

    mutable std::mutex choices; // Guards what follows. Nothing is called while it is held.
    Tarv::BString password;
    std::vector<Tarv::BString> rememberedClients;
};

} // namespace Tr
