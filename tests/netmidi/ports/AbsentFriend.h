#pragma once

#include "netmidi/peers/Peers.h"
#include "netmidi/ports/PeerPortKeeper.h"
#include "support/WaitFor.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace Tr
{

// A computer that was connected before, and is off now. It has no virtual port.
class AbsentFriend : private PeerPort::Owner
{
public:
    explicit AbsentFriend (const char* friendsName) : name (friendsName)
    {
        PeerPort::State state;
        state.peer = Peers::instance()->expect (name);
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
