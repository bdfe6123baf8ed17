#include "platform/zmidilib2.h"

#include <gtest/gtest.h>
#include <string>

static std::string describe (int index)
{
    ZMIDI_PORT port{};
    port.header = ZMIDI_PORT_HEADER;
    if (ZMIDI_GetPortInfo ("Bus", index, &port) != 0)
        return "none";
    return std::to_string (port.kind) + " " + port.inName + "/" + port.outName;
}

static void receiveNothing (uintptr_t, const uint8_t*, uint32_t, void*) {}

// All of this works without a JACK server.
TEST (VirtualPorts, keepTheirOrderAndIdentity)
{
    const std::string longest (80, 'x');
    EXPECT_EQ (ZMIDI_AddPort ("Bus", "A", "A", 0), 0);
    EXPECT_EQ (ZMIDI_AddPort ("Bus", "B", "", 0), 0);
    EXPECT_EQ (ZMIDI_AddPort ("Other", "A", "A", 0), 0);
    EXPECT_EQ (ZMIDI_AddPort ("Bus", "", longest.c_str(), 0), 0);
    EXPECT_EQ (ZMIDI_GetPortCount ("Bus"), 3);
    EXPECT_EQ (ZMIDI_GetPortCount (""), 0);
    EXPECT_EQ (describe (0), "3 A/A");
    EXPECT_EQ (describe (1), "1 B/");
    EXPECT_EQ (describe (2), "2 /" + longest);
    EXPECT_EQ (describe (3), "none");

    // The same side of another port has the name, no name, no bus, too long.
    EXPECT_NE (ZMIDI_AddPort ("Bus", "B", "C", 0), 0);
    EXPECT_NE (ZMIDI_AddPort ("Bus", "", "", 0), 0);
    EXPECT_NE (ZMIDI_AddPort ("", "C", "C", 0), 0);
    EXPECT_NE (ZMIDI_AddPort ("Bus", (longest + "x").c_str(), "", 0), 0);
    EXPECT_EQ (ZMIDI_AddPort ("Bus", "", "B", 0), 0);
    EXPECT_EQ (ZMIDI_GetPortIndexByName ("Bus", "B"), 1);
    EXPECT_LT (ZMIDI_GetPortIndexByName ("Bus", "C"), 0);

    ZMIDI_PORT before{}, after{};
    before.header = after.header = ZMIDI_PORT_HEADER;
    ASSERT_EQ (ZMIDI_GetPortInfo ("Bus", 2, &before), 0);
    EXPECT_EQ (ZMIDI_RemovePort ("Bus", 0), 0);
    ASSERT_EQ (ZMIDI_GetPortInfo ("Bus", 1, &after), 0);
    EXPECT_EQ (before.number, after.number);
    EXPECT_STREQ (before.identifier, after.identifier);

    while (ZMIDI_GetPortCount ("Bus") > 0)
        EXPECT_EQ (ZMIDI_RemovePort ("Bus", 0), 0);
    EXPECT_EQ (ZMIDI_RemovePort ("Bus", 0), ZMIDI_PORT_GONE);
    EXPECT_EQ (ZMIDI_GetPortCount ("Other"), 1);
}

TEST (VirtualPorts, haveOneHandleForEachSide)
{
    ASSERT_EQ (ZMIDI_AddPort ("Bus", "A", "A", 0), 0);
    ASSERT_EQ (ZMIDI_AddPort ("Bus", "B", "", 0), 0);

    ZMIDI_HANDLE send = 0, receive = 0, another = 0;
    const uint8_t note[] = { 0x90, 60, 64 };
    EXPECT_EQ (ZMIDI_Connect ("Bus", 0, ZMIDI_SEND, nullptr, nullptr, &send), 0);
    EXPECT_EQ (ZMIDI_Connect ("Bus", 0, ZMIDI_RECEIVE, receiveNothing, nullptr, &receive), 0);
    EXPECT_EQ (ZMIDI_Connect ("Bus", 0, ZMIDI_SEND, nullptr, nullptr, &another), ZMIDI_PORT_IN_USE);
    EXPECT_NE (ZMIDI_Connect ("Bus", 1, ZMIDI_RECEIVE, receiveNothing, nullptr, &another), 0);
    EXPECT_EQ (ZMIDI_Send (send, note, sizeof (note)), 0);
    EXPECT_NE (ZMIDI_Send (receive, note, sizeof (note)), 0);

    EXPECT_EQ (ZMIDI_Disconnect (send, ZMIDI_SEND), 0);
    EXPECT_NE (ZMIDI_Send (send, note, sizeof (note)), 0);
    EXPECT_EQ (ZMIDI_Connect ("Bus", 0, ZMIDI_SEND, nullptr, nullptr, &another), 0);
    EXPECT_NE (another, send);

    // With the port its handles die; a late call does no harm.
    EXPECT_EQ (ZMIDI_RemovePort ("Bus", 0), 0);
    EXPECT_NE (ZMIDI_Send (another, note, sizeof (note)), 0);
    EXPECT_EQ (ZMIDI_Disconnect (another, ZMIDI_SEND), 0);
    EXPECT_EQ (ZMIDI_Disconnect (receive, ZMIDI_RECEIVE), 0);
    EXPECT_EQ (ZMIDI_RemovePort ("Bus", 0), 0);
}
