#pragma once

#include "foundation/BString.h"

namespace Tarv
{

// Texts that the settings keep enciphered, such as passwords. The key and the initialisation vector are
// folded from two texts of the caller. Empty without a key text, or with one above 255 bytes; another
// key than the one used to encipher gives meaningless text.
BString encryptString (const BString& text, const BString& ivText, const BString& keyText);
BString decryptString (const BString& stored, const BString& ivText, const BString& keyText);

} // namespace Tarv
