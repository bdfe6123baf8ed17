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
        known, // It was there before, and is left alone.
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

    // The address may lack a port. The name is that of the device, where the protocol asks for it.
    virtual Answer add (const Tarv::BNetAddress& address, const Tarv::BString& remoteName) = 0;
    virtual Progress getProgress() const = 0;

    // The user wants it although it doesn't answer.
    virtual void keepTrying() {}

    // He doesn't, or has closed the page before it answered. Takes back what `add` did.
    virtual void undo() {}

    virtual void abandon() {}
};

// A protocol as the page "Connect by IP" offers it.
struct ConnectOption
{
    const char* id;
    bool asksRemoteName;
    std::unique_ptr<ConnectTarget> (*makeTarget)();

    // Under which others can reach this computer. 0: not now.
    int (*getOwnPort)(); // null: with this protocol they never can

    bool needsIPv4 = false; // else IPv6 addresses do too
};

const std::vector<ConnectOption>& connectOptions();
