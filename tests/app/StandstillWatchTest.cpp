#include "app/StandstillWatch.h"

#include <gmock/gmock.h>

// A busy evening must not fill the log.
TEST (StandstillWatch, reportsAtMostOnceAMinute)
{
    StandstillWatch::Checks checks;
    auto now = Tarv::Time (1h);
    const auto passes = [&] (Tarv::Duration time)
    {
        now += time;
        return std::string (checks.check (now).c_str());
    };
    EXPECT_EQ (passes (0s), "");
    EXPECT_EQ (passes (1400ms), "");
    EXPECT_THAT (passes (2500ms), testing::HasSubstr ("stood still for 2.0 s,"));
    EXPECT_EQ (passes (3500ms), "");
    EXPECT_EQ (passes (4500ms), "");
    std::string later;
    for (int i = 0; i < 120 && later.empty(); ++i)
        later = passes (500ms);
    EXPECT_THAT (later, testing::HasSubstr ("stood still for 7.0 s in all, 2 times,"));
}
