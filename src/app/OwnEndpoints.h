#pragma once

#include "foundation/AutoDelete.h"
#include "midi/master/KsMasterListener.h"
#include "qtmnp/hub/NetMidiConnectionListener.h"

// This computer's own endpoints in all protocols: they have one name, the network name of the computer.
// They are made once the settings are read, which hold it.
class OwnEndpoints : public Tarv::AutoDelete,
                     private Tr::KsMasterListener,
                     private Tr::NetMidiConnectionListener
{
public:
    static OwnEndpoints* getInstance();

    OwnEndpoints();
    ~OwnEndpoints() override;

private:
    void beforeStartup() override;
    void localIdentityChanged() override;
    void allConnectionsAllowed (bool areAllowed) override;
};
