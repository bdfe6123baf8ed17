#pragma once

#include "gui/network/ConnectionLook.h"

namespace Tr
{
class NetMIDIDeviceBase;
}

// The tables behind the rows of the other protocols.

struct DeviceFacts
{
    DeviceFacts() = default;
    explicit DeviceFacts (const Tr::NetMIDIDeviceBase& device);

    bool isInSession() const { return isConnecting || isConnected || isAwaiting || isInviting; }

    // It takes part in no connection, and nobody wants it to.
    bool isIdle() const;

    // Somebody wants it to, but it isn't there.
    bool isAway() const { return isWanted && ! isPresent && ! isConnected && ! isAwaiting; }

    Tarv::BString status;  // as the device says it
    Tarv::BString lastEnd; // why the last connection ended
    bool isThere = false;  // The family lists it.
    bool isPresent = false;
    bool isManual = false;
    bool canBeReached = false; // by this computer
    bool isConnecting = false;
    bool isConnected = false;
    bool isAwaiting = false; // It waits for the user.
    bool isInviting = false; // We wait for it.
    bool asksPassword = false;
    bool isAuthenticated = false;
    bool isWanted = false; // It is connected again whenever it can be.
};

ConnectionLook lookOf (const DeviceFacts& device);
