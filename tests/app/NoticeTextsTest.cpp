#include "app/NoticeTexts.h"

#include "netmidi/devices/NetMIDIDeviceBase.h"

#include <gtest/gtest.h>

using Tr::ConnectionKind;
using Code = Tr::DisconnectCode;
using enum Tr::ConnectionKind;

TEST (NoticeTexts, tellOfWhatTheUserDidNotDo)
{
    const struct
    {
        ConnectionKind kind;
        Code code;
        const char *reason, *notice;
    } ends[] = {
        { outgoing, Code::endedHere, "user disconnected on client", "" },
        { incoming, Code::endedHere, "user disconnected on server", "" },
        { incoming, Code::userDisconnected, "user disconnected on client",
          "\"%s\" has disconnected: user disconnected" },
        { outgoing, Code::dropped, "", "\"%s\" has disconnected." },
        { outgoing, Code::other, "strange", "" },
        { outgoing, Code::silent, "stale connection", "" },
        { incoming, Code::silent, "stale connection", "\"%s\" has disconnected: it didn't answer" },
    };

    for (const auto& [kind, code, reason, notice] : ends)
        EXPECT_EQ (NoticeTexts::disconnected ("%s", kind, code, reason), notice) << reason;

    const struct
    {
        ConnectionKind kind;
        bool isOwnWish;
        Code code;
        const char* notice;
    } attempts[] = {
        { outgoing, false, Code::rejected, "Can't connect to \"A\": auto-rejected" },
        { outgoing, true, Code::rejected, "" },
        { incoming, true, Code::userDisconnected, "" },
        { incoming, true, Code::notAllowed, "\"A\" can't connect: why" },
        { incoming, false, Code::doubleConnection, "" },
    };

    for (const auto& [kind, isOwnWish, code, notice] : attempts)
        EXPECT_EQ (NoticeTexts::canceled ("A", kind, isOwnWish, code, "why"), notice);

    using Device = Tr::NetMIDIDeviceBase;

    const struct
    {
        bool byPeer;
        uint32_t reason;
        const char *message, *notice;
    } devices[] = {
        { true, Device::powerDown, "bye on server", "\"A\" has disconnected: bye" },
        { true, Device::powerDown, "", "\"A\" has disconnected." },
        { true, Device::none, "bye", "" },
        { false, Device::powerDown, "bye", "" },
    };

    for (const auto& [byPeer, reason, message, notice] : devices)
        EXPECT_EQ (NoticeTexts::deviceDisconnected ("A", byPeer, reason, message), notice) << message;
}

TEST (NoticeTexts, tellWhetherAPeerIsAvailable)
{
    EXPECT_EQ (NoticeTexts::availability ("Drums", true, false, "rtpmidi"),
               "\"Drums\" is available (RTP-MIDI).");
    EXPECT_EQ (NoticeTexts::availability ("Stage", false, true, "tarvnet"),
               "TarvBox \"Stage\" is unavailable (Tarv Network MIDI).");
    EXPECT_EQ (NoticeTexts::availability ("My tarvbox", true, true, ""), "\"My tarvbox\" is available.");
}
