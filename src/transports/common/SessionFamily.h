#pragma once

#include "netmidi/NetMIDIFactoryBase.h"

namespace Tr
{

// What the families of the standard protocols share: they run unless the user stops them, and have switches
// in their section of the settings.
class SessionFamily : public NetMIDIFactoryBase
{
public:
    // For hosts: every valid invitation is accepted without a question.
    bool getAllowAllConnections() const { return getSwitch ("AllowAllConnections", false); }

    void setAllowAllConnections (bool on);

    // For hosts, when a peer has gone who may be back. Where everybody is let in, those who left last are
    // expected; the others are forgotten, with their ports.
    void forgetOldGuests();

protected:
    SessionFamily (const Tarv::BString& factoryName, const Tarv::BString& section, const char* commandWord,
                   bool isOfEndpoints);

    // Hosts and clients keep their sockets when a network comes or goes.
    void restart() override {}

    // The switch for discovery. A started family follows it, also where other settings are imported.
    virtual bool usesDiscovery() const = 0;
    void settingsLoading (Tarv::ApplicationSettings&) override;
    std::atomic<bool> isUsingDiscovery{ false }; // since it was started

    // A switch of the family's section: true or false is stored, and the default removes it. The family
    // starts anew with it.
    void switchAndRestart (const char* key, bool value, bool defaultValue, const Tarv::BString& logText);
    bool getSwitch (const char* key, bool defaultValue) const;

private:
    void beginAnew();
};

} // namespace Tr
