#include "gui/network/PasswordAdvice.h"

using Tarv::BString;

BString getPasswordAdvice (const BString& password, bool hadProtection)
{
    constexpr int longestWeakPassword = 3; // in bytes
    if (password.isEmpty())
        return "No password entered: password protection is disabled.";

    BString advice;
    if (! hadProtection)
        advice += "You are securing network connections with a password. Good!\n"
                  "Note that this only protects the initial connection setup. The actual connection is NOT "
                  "encrypted, so it is technically possible for a hacker to interfere.\n"
                  "For mission-critical network connections, you should make sure that only authorized "
                  "persons have access to the local network.\n";
    if (password.length() <= longestWeakPassword)
        advice += "WARNING: the password you have chosen is very short and not very secure.\n";
    return advice;
}
