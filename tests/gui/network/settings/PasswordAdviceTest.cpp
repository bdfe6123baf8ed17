#include "gui/network/settings/PasswordAdvice.h"

#include <gtest/gtest.h>
#include <string>

TEST (PasswordAdvice, dependsOnThePasswordAndOnWhatWasBefore)
{
    const std::string welcome = "Other devices now need this password",
                      warning = "This password is very short, so it is easy to guess. Choose a longer one.\n";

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
                   "No password is set, so the password protection is off. Type a password to switch it on.");
}
