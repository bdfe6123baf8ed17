#include "app/panel/MainLayout.h"

#include <gtest/gtest.h>

TEST (MainLayout, givesTheLogWhatTheRestCanSpare)
{
    const struct
    {
        int windowHeight, wantedLog;
        juce::Rectangle<int> log;
        int listHeight;
    } cases[] = { { 500, 10, { 10, 490, 380, 10 }, 374 },   { 500, 200, { 10, 300, 380, 200 }, 184 },
                  { 500, 400, { 10, 166, 380, 334 }, 50 },  { 500, 0, { 10, 500, 380, 0 }, 384 },
                  { 900, 900, { 10, 300, 380, 600 }, 184 }, { 120, 100, { 10, 120, 380, 0 }, 4 } };

    for (const auto& [windowHeight, wantedLog, log, listHeight] : cases)
    {
        const MainLayout layout ({ 400, windowHeight }, 52, 62, wantedLog);
        EXPECT_EQ (layout.header, juce::Rectangle<int> (400, 52));
        EXPECT_EQ (layout.tileBar, juce::Rectangle<int> (0, 54, 400, 62));
        EXPECT_EQ (layout.log, log) << windowHeight << ' ' << wantedLog;
        EXPECT_EQ (layout.deviceList, juce::Rectangle<int> (10, 116, 390, listHeight));
    }
}
