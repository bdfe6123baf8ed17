#pragma once

#include "netmidi/peers/Peers.h"
#include "netmidi/ports/PeerPortKeeper.h"
#include "netmidi/ports/QualifyName.h"
#include "support/WaitFor.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace Tr
{

// A computer that was connected before, and is off now, or one of its sub-ports. It has no virtual port.
class AbsentFriend : private PeerPort::Owner
{
public:
    explicit AbsentFriend (const char* friendsName, const char* subPort = "") :
        name (*subPort == 0 ? Tarv::BString (friendsName) : qualifyName (subPort, friendsName))
    {
        PeerPort::State state;
        state.peer = Peers::instance()->expect (friendsName);
        state.part = subPort;
        if (*subPort != 0)
            state.sides = 0; // not known while the computer is off
        state.name = name;
        state.link = PeerPort::Link::expected;
        connection.set (state);
    }

    // Waits until the ports of this friend are known, and of those that were created before.
    void waitForPorts() const
    {
        const auto output = "To " + name;
        EXPECT_TRUE (support::waitFor (
            [&]
            {
                return std::ranges::any_of (PeerPortKeeper::listDevicePorts(),
                                            [&] (const auto& ports) { return ports.output == output; });
            }));
    }

    void forget() { connection.end(); }

    ~AbsentFriend() override
    {
        connection.end();
        delete PeerPortKeeper::getExisting(); // its thread uses the MIDI manager
    }

private:
    PeerPort::Ends findOwnPorts() override { return {}; }

    const Tarv::BString name;
    PeerPort connection{ *this, "test" };
};

} // namespace Tr
