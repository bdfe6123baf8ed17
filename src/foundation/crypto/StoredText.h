#pragma once

#include "foundation/BString.h"

namespace Tarv
{

// Encrypt and decrypt texts for the settings, such as passwords. The key and the initialisation vector are
// made from `keyText` and `ivText`. The result is empty if `keyText` is empty or longer than 255 bytes.
// Decryption with a wrong key gives meaningless text.
BString encryptString (const BString& text, const BString& ivText, const BString& keyText);
BString decryptString (const BString& stored, const BString& ivText, const BString& keyText);

} // namespace Tarv
