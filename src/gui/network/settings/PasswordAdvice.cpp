#include "gui/network/settings/PasswordAdvice.h"

using Tarv::BString;

BString getPasswordAdvice (const BString& password, bool hadProtection)
{
    constexpr int longestWeakPassword = 3; // in bytes
    if (password.isEmpty())
        return "No password is set, so the password protection is off. Type a password to switch it on.";

    BString advice;
    if (! hadProtection)
        advice += "Other devices now need this password to connect.\n"
                  "It protects only the beginning of a connection. What you play is NOT encrypted, so "
                  "others in your network can read and change it. Let only people whom you trust into this "
                  "network.\n";
    if (password.length() <= longestWeakPassword)
        advice += "This password is very short, so it is easy to guess. Choose a longer one.\n";
    return advice;
}
