#include "qtmnp/session/SubPortRules.h"

#include "qtmnp/RawPeer.h"

#include <functional>

using qtmnp::SubPortState;
using qtmnp::SubPortStep;

namespace
{

constexpr uint16_t in = QTMNP_SubPort_In, out = QTMNP_SubPort_Out, both = in | out;
constexpr auto idle = SubPortState::disconnected;
constexpr auto connecting = SubPortState::connecting;
constexpr auto connected = SubPortState::connected;

// Returns the state of the sub-port "Keys", which has the index 5 here, and 7 on the side of the peer.
SubPortState make (bool isLocal, SubPortState::Phase phase, uint16_t offered, uint16_t requested,
                   uint16_t open)
{
    return { 2, 1, isLocal, 5, 7, phase, offered, requested, open };
}

std::string describe (const SubPortState& state)
{
    static const char* const phases[] = { "idle", "connecting", "connected" };
    return phases[state.phase] + (" " + std::to_string (state.offered)) + std::to_string (state.requested)
           + std::to_string (state.open);
}

// Returns each packet as its type and payload, and then the events.
std::string describeOutput (const SubPortStep& step)
{
    std::string text;
    for (const auto& [type, payload] : step.packets)
        text += std::to_string (type) + " "
                + Tarv::BString::hexDump (payload.data(), static_cast<int> (payload.size())).c_str() + "; ";
    for (const auto& event : step.events)
        text += event.kind == SubPortStep::Event::connecting  ? "connecting "
                : event.kind == SubPortStep::Event::connected ? "connected "
                : event.kind == SubPortStep::Event::disconnected
                    ? "disconnected:" + std::to_string (event.reason) + " "
                    : "offered ";
    return text;
}

struct Case
{
    const char* what;
    SubPortState before;
    std::function<void (SubPortStep&)> step;
    const char* after; // phase, then offered, requested and open directions
    const char* output;
};

} // namespace

TEST (SubPortRules, FollowEveryMessage)
{
    const auto reply = [] (uint16_t offered, uint16_t open, uint8_t reason)
    {
        return [=] (SubPortStep& step) {
            step.handle (qtmnp::SubPortOpenReply{ 2, 4, offered, open, 9, 5, reason });
        };
    };
    const auto flags = [] (uint16_t offered) {
        return [=] (SubPortStep& step) { step.handle (qtmnp::SubPortFlags{ 2, offered, 9, 5 }); };
    };
    const auto closed = [] (uint8_t reason) {
        return [=] (SubPortStep& step) { step.handle (qtmnp::SubPortClose{ 2, 9, 5, reason }); };
    };
    const auto asked = [] (uint16_t directions) {
        return [=] (SubPortStep& step) { step.handle (qtmnp::SubPortOpen{ 2, directions, 9, "Keys" }); };
    };
    const auto request = [] (uint16_t directions)
    { return [=] (SubPortStep& step) { step.requestOpen (directions); }; };
    const auto offer = [] (uint16_t directions)
    { return [=] (SubPortStep& step) { step.setOffered (directions, true, 6); }; };
    const auto grant = [] (uint16_t directions, uint8_t reason)
    { return [=] (SubPortStep& step) { step.grant (directions, reason); }; };
    const auto close = [] (SubPortStep& step) { step.close (1); };

    const auto openBoth = "44 02 00 00 03 00 05 4B 65 79 73 00; ";
    const std::vector<Case> cases = {
        // Consumer
        { "asks for what is offered", make (false, idle, in, 0, 0), request (0), "connecting 110",
          "44 02 00 00 01 00 05 4B 65 79 73 00; connecting " },
        { "asks for both when nothing is known", make (false, idle, 0, 0, 0), request (0), "connecting 030",
          "44 02 00 00 03 00 05 4B 65 79 73 00; connecting " },
        { "asks once", make (false, connecting, both, both, 0), request (both), "connecting 330", "" },
        { "is open already", make (false, connected, both, both, both), request (0), "connected 333", "" },
        { "is granted", make (false, connecting, both, both, 0), reply (both, both, 0), "connected 333",
          "connected " },
        { "is granted again", make (false, connected, both, both, both), reply (both, both, 10),
          "connected 333", "" },
        { "is granted in part", make (false, connecting, both, both, 0), reply (both, in, 0), "connected 331",
          "connected " },
        { "is refused, and waits", make (false, connecting, both, both, 0), reply (both, 0, 8), "idle 330",
          "disconnected:8 " },
        { "is granted later", make (false, idle, both, both, 0), reply (both, in, 0), "connected 331",
          "connected " },
        { "was closed before the reply", make (false, idle, both, 0, 0), reply (both, both, 0), "idle 300",
          "46 02 00 00 05 00 09 01; " },
        { "is closed by the peer's user", make (false, connected, both, both, both), closed (1), "idle 300",
          "disconnected:1 " },
        { "is closed for another reason", make (false, connected, both, both, both), closed (6), "idle 330",
          "disconnected:6 " },
        { "closes", make (false, connected, both, both, both), close, "idle 300",
          "46 02 00 00 05 00 07 01; disconnected:1 " },
        { "gives up waiting", make (false, idle, 0, both, 0), close, "idle 000",
          "46 02 00 00 05 00 07 01; disconnected:1 " },
        { "closes twice", make (false, idle, both, 0, 0), close, "idle 300", "" },
        { "loses one direction", make (false, connected, both, both, both), flags (in), "connected 131",
          "connected " },
        { "loses both directions", make (false, connected, both, both, both), flags (0), "idle 030",
          "disconnected:0 " },
        { "finds a direction again", make (false, connected, in, both, in), flags (both), "connected 331",
          openBoth },
        { "is no longer listed", make (false, connected, both, both, both), offer (0), "idle 030",
          "offered disconnected:6 " },
        { "is listed again", make (false, idle, 0, both, 0), offer (both), "connecting 330",
          "44 02 00 00 03 00 05 4B 65 79 73 00; offered connecting " },

        // Provider
        { "is asked", make (true, idle, both, 0, 0), asked (both), "connecting 330", "connecting " },
        { "is asked for what is open", make (true, connected, both, both, both), asked (both),
          "connected 333", "45 02 01 00 03 00 03 00 05 00 09 0A; " },
        { "grants", make (true, connecting, both, both, 0), grant (both, 0), "connected 333",
          "45 02 01 00 03 00 03 00 05 00 07 00; connected " },
        { "grants nothing yet", make (true, connecting, both, both, 0), grant (0, 8), "connected 330",
          "45 02 01 00 03 00 00 00 05 00 07 08; connected " },
        { "grants what is no longer wanted", make (true, idle, both, 0, 0), grant (both, 0), "idle 300", "" },
        { "refuses", make (true, connecting, in, out, 0), close, "idle 100",
          "46 02 00 00 05 00 07 01; disconnected:1 " },
        { "loses one direction", make (true, connected, both, both, both), offer (out), "connected 232",
          "47 02 00 00 02 00 05 00 07; offered connected " },
        { "loses both directions", make (true, connected, in, in, in), offer (0), "idle 010",
          "47 02 00 00 00 00 05 00 07; offered disconnected:6 " },
        { "is closed by the peer", make (true, connected, both, both, both), closed (2), "idle 300",
          "disconnected:2 " },
    };
    for (const auto& [what, before, take, after, output] : cases)
    {
        SubPortStep step (before, "Keys");
        take (step);
        const auto side = std::string (before.isLocal ? "provider " : "consumer ") + what;
        EXPECT_EQ (describe (step.state), after) << side;
        EXPECT_EQ (describeOutput (step), output) << side;
    }
}
