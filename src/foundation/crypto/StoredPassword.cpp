#include "foundation/crypto/StoredPassword.h"

#include "foundation/ApplicationSettings.h"
#include "foundation/crypto/StoredText.h"

namespace Tarv
{

namespace
{

// Defaults for the key and the start value of the cipher. To read the passwords of another program, a program
// needs the same texts.
constexpr char defaultKey[] = "~ovK 1gkGXa~.9n+HlKH.0fE!Dp1j!qkVGL_K*s4jjK$@~?Sdq9";
constexpr char defaultIV[] = "R.Q|X+*0J.i YWObgIwf'L6,z@s|4Bm&B";

struct CipherTexts
{
    BString key = defaultKey;
    BString iv = defaultIV;
};

CipherTexts getCipherTexts()
{
    constexpr int longestKey = 255; // the cipher accepts no longer key, and no empty one

    CipherTexts texts;
    if (auto* settings = ApplicationSettings::getExisting())
    {
        const auto* section = settings->getSection ("MIDI.network");
        const auto key = section->getString ("PasswordKey");
        if (! key.isEmpty() && key.length() <= longestKey)
            texts.key = key;
        texts.iv = section->getString ("PasswordIV", texts.iv);
    }
    return texts;
}

} // namespace

BString encryptStoredPassword (const BString& password)
{
    const auto texts = getCipherTexts();
    return password.isEmpty() ? BString() : encryptString (password, texts.iv, texts.key);
}

BString decryptStoredPassword (const BString& stored)
{
    const auto texts = getCipherTexts();
    return stored.isEmpty() ? BString() : decryptString (stored, texts.iv, texts.key);
}

} // namespace Tarv
