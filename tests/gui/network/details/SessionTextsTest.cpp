#include "gui/network/details/SessionTexts.h"

#include <gtest/gtest.h>

using Tr::M2NetDevice;
using Tr::RtpMidiDevice;

TEST (SessionTexts, tellTheLatency)
{
    const struct
    {
        M2NetDevice::SessionInfo session;
        const char* text;
    } cases[] = {
        { { M2NetDevice::Idle, false, false, 0, 0, 0 }, "Click here to measure latency" },
        { { M2NetDevice::Idle, false, false, 850, 0, 0 },
          "Click here to measure latency" }, // measured before
        { { M2NetDevice::Idle, false, true, 0, 0, 0 }, "Average Latency: waiting for ping reply..." },
        { { M2NetDevice::Idle, false, true, 850, 0, 0 }, "Average Latency: 0.850ms" },
        { { M2NetDevice::Connected, true, false, 850, 3, 0 }, "Average Latency: 0.850ms" },
        { { M2NetDevice::Connected, true, false, 0, 3, 0 }, "Click here to measure latency" },
        { { M2NetDevice::Resetting, true, true, 12034, 3, 0 },
          "Average Latency: 12.034ms (missed 3 ping replies)" },
        { { M2NetDevice::Connected, true, true, 12034, 10, 0 }, "Average Latency: 12.034ms" },
    };

    for (const auto& each : cases)
        EXPECT_STREQ (SessionTexts::latency (each.session).c_str(), each.text);

    EXPECT_STREQ (SessionTexts::latency ({ RtpMidiDevice::SessionEstablished, 1500, 2, 0, 0 }).c_str(),
                  "Average Latency: 1.500ms (missed 2 ping replies)");
    EXPECT_TRUE (SessionTexts::latency ({ RtpMidiDevice::SessionEstablished, 0, 2, 0, 0 }).isEmpty());
    EXPECT_TRUE (SessionTexts::latency ({ RtpMidiDevice::ByeSent, 1500, 0, 0, 0 }).isEmpty());
}

TEST (SessionTexts, sayWhatWasWrongWithThePassword)
{
    using namespace Tr::M2Net;
    EXPECT_STREQ (SessionTexts::askForCredentials (0, 3).c_str(), "This device wants its password:");
    EXPECT_STREQ (SessionTexts::askForCredentials (wrongPassword, 1).c_str(), "The last password was wrong.");
    EXPECT_STREQ (SessionTexts::askForCredentials (wrongPassword, 3).c_str(),
                  "The last password was wrong (attempt 3).");
    EXPECT_STREQ (SessionTexts::askForCredentials (unknownUser | wrongPassword, 2).c_str(),
                  "The last username was wrong (attempt 2).");
}
