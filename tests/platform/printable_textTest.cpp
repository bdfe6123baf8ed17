#include "platform/linux/system/printable_text.h"

#include <gtest/gtest.h>

TEST (PrintableText, keepsTextAndReplacesTheRest)
{
    using platform::toPrintable;
    EXPECT_EQ (toPrintable ("Flügel \xE2\x82\xAC \xF0\x9F\x8E\xB9"), "Flügel \xE2\x82\xAC \xF0\x9F\x8E\xB9");
    EXPECT_EQ (toPrintable ("two\nlines\x7F"), "two?lines?");
    EXPECT_EQ (toPrintable ("Fl\xFCgel"), "Fl?gel");    // Latin-1
    EXPECT_EQ (toPrintable ("cut \xE2\x82"), "cut ??"); // in the middle of a character
    // An overlong sequence, and half of a surrogate pair.
    EXPECT_EQ (toPrintable ("\xC0\xAF \xED\xA0\x80"), "?? ???");
}
