#pragma once

#include "netmidi/devices/NetMIDIPersistence.h"
#include "netmidi/sessions/WrongGuesses.h"
#include "transports/common/HostFamily.h"
#include "transports/netmidi2/M2NetAuthentication.h"
#include "transports/netmidi2/M2NetFactoryBase.h"
#include "transports/netmidi2/M2NetHost.h"

namespace Tr
{

// The endpoints of this computer that peers can invite by Network MIDI 2.0, and the sessions that peers have
// begun.
class M2NetHostFactory : public HostFamily<M2NetFactoryBase, M2NetHost>
{
public:
    static M2NetHostFactory* getInstance();
    static M2NetHostFactory* getExisting();

    M2NetHostFactory();
    ~M2NetHostFactory() override;

    // A new host is started, and announced if `isExposed` is set and the family is running.
    std::shared_ptr<M2NetHost> getOrCreateHost (M2NetHost::Kind, const Tarv::BString& name,
                                                const Tarv::BString& productInstanceId, bool isExposed);
    void removeHost (const std::shared_ptr<M2NetHost>&, uint32_t reason);
    std::shared_ptr<M2NetHost> findMainHost() const;

    // Call this when a host has new names. Its sessions then use them too. If it is the main host, the
    // `mainHostListeners` are called.
    void onHostChanged (M2NetHost&);

    // Is told when the main host has new names, because they are part of the names of the hosts of single
    // ports.
    class MainHostListener
    {
    public:
        virtual ~MainHostListener() = default;
        virtual void mainHostChanged() = 0;
    };

    Tarv::ListenerList<MainHostListener> mainHostListeners;

    M2NetHostAuthentication authentication;
    WrongGuesses wrongGuesses;

    int32_t typeCode() const override;
    Tarv::BString typeName (bool isInput) const override;

    NetMIDIPersistence* getPersistence() override { return &persistence; }

    std::shared_ptr<NetMIDIDeviceBase> createDevice() override;

    // Also: -nm2hEnablePasswordAuth PASSWORD, -nm2hDisablePasswordAuth, -nm2hEnableUserAuth,
    // -nm2hDisableUserAuth, -nm2hAddUser USER PASSWORD, -nm2hRemoveUser USER
    void handleMasterCommand (Tarv::BStringList& arguments) override;

private:
    NetMIDIPersistence persistence;
};

} // namespace Tr
