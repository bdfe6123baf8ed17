#pragma once

#include "qtmnp/hub/NetMidiConnectionListener.h"

// This computer's own endpoints in all protocols: they have one name, the network name of the computer.
class OwnEndpoints : private Tr::NetMidiConnectionListener
{
public:
    ~OwnEndpoints() override;

    // Between the reading of the settings, which hold the name, and the start of the MIDI manager.
    void startOwnEndpoints();

private:
    void renameOwnEndpoints();

    void localIdentityChanged() override { renameOwnEndpoints(); }
};
