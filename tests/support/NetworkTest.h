#pragma once

#include "support/NetworkHosts.h"

#include <gtest/gtest.h>

namespace support
{

// For tests with several computers: skipped where the system has none to offer.
class NetworkTest : public testing::Test
{
protected:
    void SetUp() override
    {
        if (const auto reason = NetworkHosts::whyMissing(); ! reason.empty())
            GTEST_SKIP() << reason;
    }
};

} // namespace support
