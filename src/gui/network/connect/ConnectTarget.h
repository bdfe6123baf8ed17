#pragma once

#include "foundation/BString.h"
#include "foundation/net/BNetAddress.h"

#include <memory>
#include <vector>

// An attempt to reach a device by its address, with one of the protocols. Message thread only.
class ConnectTarget
{
public:
    enum class Answer
    {
        added,
        known, // the device was listed before, and stays as it is
        needsPort,
        refused
    };

    enum class Progress
    {
        waiting,
        found,
        failed
    };

    virtual ~ConnectTarget() = default;

    // `address` may lack a port. `remoteName` is the name of the device, for protocols that ask for it.
    virtual Answer add (const Tarv::BNetAddress& address, const Tarv::BString& remoteName) = 0;
    virtual Progress getProgress() const = 0;

    // Called if the device doesn't answer, but the user wants to wait for it.
    virtual void keepTrying() {}

    // Called when the user gives up. Must undo what add() did.
    virtual void undo() {}

    // Called when the page closes before the device has answered. If this isn't overridden, the device stays
    // in the list.
    virtual void abandon() {}
};

// A protocol as the page "Connect by IP" offers it.
struct ConnectOption
{
    const char* id;
    bool asksRemoteName;
    std::unique_ptr<ConnectTarget> (*makeTarget)();

    // Returns the port under which others can reach this computer. 0: there is none at present.
    int (*getOwnPort)(); // null: others can't call this computer with this protocol

    bool needsIPv4 = false; // whether others can call this computer only by IPv4 with this protocol
};

const std::vector<ConnectOption>& connectOptions();
