#include "gui/network/settings/UdpPortText.h"

#include <gtest/gtest.h>

TEST (UdpPortText, isANumberThatProgramsMayUse)
{
    const struct
    {
        const char* text;
        std::optional<int> port;
    } cases[] = {
        { " 2000 ", 2000 }, { "1024", 1024 }, { "65535", 65535 },   { "1023", {} },
        { "65536", {} },    { "-5", {} },     { "20x", {} },        { "20 00", {} },
        { "", {} },         { " ", {} },      { "4294969296", {} }, // would be 2000 in 32 bits
    };

    for (const auto& [text, port] : cases)
        EXPECT_EQ (parseUdpPort (text), port) << text;
}
