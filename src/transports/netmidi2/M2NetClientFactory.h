#pragma once

#include "transports/common/ClientFamily.h"
#include "transports/netmidi2/M2NetAuthentication.h"
#include "transports/netmidi2/M2NetFactoryBase.h"

namespace Tr
{

// The sessions that this computer begins over Network MIDI 2.0. Their hosts have been discovered, added by
// the user, or remembered.
class M2NetClientFactory : public ClientFamily<M2NetFactoryBase>
{
public:
    static M2NetClientFactory* getInstance();
    static M2NetClientFactory* getExisting();

    M2NetClientFactory();
    ~M2NetClientFactory() override;

    M2NetClientAuthentication authentication;

    int32_t typeCode() const override;
    Tarv::BString typeName (bool isInput) const override;

    NetMIDIPersistence* getPersistence() override { return &persistence; }

    std::shared_ptr<NetMIDIDeviceBase> createDevice() override;

    // Asks the user for the credentials of the first session that needs some.
    void showIncomingConnectionAlert() override;

    // Also: -nm2cSendPassword DEVICE PASSWORD, -nm2cSendUserPassword DEVICE USER PASSWORD
    void handleMasterCommand (Tarv::BStringList& arguments) override;

protected:
    void onAlertAction (const Tarv::BString& alertId, const Tarv::BString& action) override;

private:
    NetMIDIFactoryBase* findHosts() const override;
    bool readService (const MDNSServiceDescriptor&, NetMIDIDeviceIdentity& found) const override;
    NetMIDIDeviceIdentity getOwnIdentity() const override;

    Persistence persistence;
};

} // namespace Tr
