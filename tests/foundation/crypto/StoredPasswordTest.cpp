#include "foundation/crypto/StoredPassword.h"

#include "foundation/ApplicationSettings.h"

#include <gtest/gtest.h>
#include <string>

namespace Tarv
{

TEST (StoredPassword, isReadWithTheTextsItWasWrittenWith)
{
    const BString password = "p\xC3\xA4ss: \"1\"";
    // With the default texts, because there are no settings yet.
    const auto shipped = encryptStoredPassword (password);
    EXPECT_EQ (shipped.indexOf ("ss"), -1);
    EXPECT_EQ (encryptStoredPassword ({}), "");
    EXPECT_EQ (decryptStoredPassword ({}), "");
    EXPECT_EQ (decryptStoredPassword ("no base64"), "");

    auto* section = ApplicationSettings::getInstance()->getSection ("MIDI.network");

    const struct
    {
        const char* setting;
        std::string text;
        bool isUsed;
    } cases[] = {
        { "PasswordKey", "mine", true },
        { "PasswordIV", "mine", true },
        { "PasswordKey", "", false }, // The cipher can't use these keys, so the password would be lost.
        { "PasswordKey", std::string (256, 'k'), false },
    };

    for (const auto& [setting, text, isUsed] : cases)
    {
        section->setString (setting, text);
        const auto stored = encryptStoredPassword (password);
        EXPECT_EQ (decryptStoredPassword (stored), password) << setting << " " << text;
        EXPECT_NE (stored == shipped, isUsed) << setting << " " << text;
        section->remove (setting);
    }
    EXPECT_EQ (decryptStoredPassword (shipped), password);
}

} // namespace Tarv
