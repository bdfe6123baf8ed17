#include "gui/network/PasswordAdvice.h"

#include <gtest/gtest.h>
#include <string>

TEST (PasswordAdvice, dependsOnThePasswordAndOnWhatWasBefore)
{
    const std::string welcome = "You are securing", warning = "WARNING: the password you have chosen is very "
                                                              "short and not very secure.\n";

    const struct
    {
        const char* password;
        bool hadProtection, isWelcomed, isWarned;
    } cases[] = {
        { "abc", false, true, true },   { "abcd", false, true, false }, { "abc", true, false, true },
        { "abcd", true, false, false }, { "琴", true, false, true },    { "éé", true, false, false }, // bytes
    };

    for (const auto& [password, hadProtection, isWelcomed, isWarned] : cases)
    {
        const std::string advice = getPasswordAdvice (password, hadProtection).c_str();
        EXPECT_EQ (advice.starts_with (welcome), isWelcomed) << password;
        EXPECT_EQ (advice.ends_with (warning), isWarned) << password;
        EXPECT_EQ (advice.empty(), ! isWelcomed && ! isWarned) << password;
    }
    for (const bool hadProtection : { false, true })
        EXPECT_EQ (getPasswordAdvice ("", hadProtection),
                   "No password entered: password protection is disabled.");
}
