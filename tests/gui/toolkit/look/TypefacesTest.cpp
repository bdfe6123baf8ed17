// ctest: address-only
#include "gui/toolkit/look/Typefaces.h"

#include "gui/toolkit/look/Fonts.h"
#include "support/GuiTest.h"

#include <set>

static juce::Font fontOf (bool bold)
{
#if JUCE_MAJOR_VERSION >= 8
    return juce::Font (juce::FontOptions (programTypeface (bold))
                           .withMetricsKind (juce::TypefaceMetricsKind::portable)
                           .withHeight (20));
#else
    return juce::Font (programTypeface (bold)).withHeight (20);
#endif
}

static juce::Path outlineOf (const juce::Font& font, const juce::String& text)
{
    juce::GlyphArrangement glyphs;
    glyphs.addLineOfText (font, text, 0, 0);
    juce::Path path;
    glyphs.createPath (path);
    return path;
}

// Returns the bounds of the text's outline. The base line is at 0.
static juce::Rectangle<float> inkOf (const juce::Font& font, const char* text)
{
    return outlineOf (font, juce::String::fromUTF8 (text)).getBounds();
}

TEST (Typefaces, haveLettersOfAllScripts)
{
    for (const bool bold : { false, true })
    {
        const auto font = fontOf (bold);

        // Every letter has a shape of its own, so none of them is the placeholder for missing characters.
        std::set<std::string> shapes;
        const auto name = juce::String::fromUTF8 ("André Ключ スタジオ");
        for (auto text = name.getCharPointer(); ! text.isEmpty();)
        {
            const auto letter = juce::String::charToString (text.getAndAdvance());
            EXPECT_GT (textWidth (font, letter), 0);
            shapes.insert (outlineOf (font, letter).toString().toStdString());
        }
        EXPECT_EQ (shapes.size(), 14u);

        // Letters from another font are as large as those beside them.
        const auto own = inkOf (font, "H"), other = inkOf (font, "ス");
        EXPECT_NEAR (other.getHeight(), own.getHeight(), own.getHeight() * 0.25f);

        // A character that no font has is drawn as a square. Marks that only change their neighbours have no
        // width.
        EXPECT_TRUE (inkOf (font, "\xF3\xB0\x80\x80").getHeight() > 5);
        EXPECT_EQ (textWidth (font, juce::String::fromUTF8 ("a\xE2\x80\x8D\xEF\xB8\x8F")),
                   textWidth (font, "a"));
    }

    EXPECT_GT (textWidth (fontOf (true), "Network"), textWidth (fontOf (false), "Network"));
}

#if JUCE_MAJOR_VERSION >= 8
TEST (Typefaces, joinArabicLettersFromRightToLeft)
{
    const auto font = fontOf (false);
    const auto width = [&] (const char* text) { return textWidth (font, juce::String::fromUTF8 (text)); };
    EXPECT_LT (width ("با"), width ("ب") + width ("ا") - 1);

    // The second letter of the word, which is on its left, is the higher one.
    const auto word = outlineOf (font, juce::String::fromUTF8 ("با"));
    juce::Point<float> top;
    for (juce::PathFlatteningIterator line (word); line.next();)
        if (line.y1 < top.y)
            top = { line.x1, line.y1 };
    EXPECT_LT (top.x, word.getBounds().getCentreX());
}

// If a font for emoji is installed, it has pictures in place of outlines.
TEST (Typefaces, haveEmojiOfAUsualSize)
{
    EXPECT_NEAR (textWidth (fontOf (false), juce::String::fromUTF8 ("🎹")), 20, 12);
}
#endif

TEST (Typefaces, areDrawnSharply)
{
    juce::Image picture (juce::Image::RGB, 500, 160, true);
    juce::Graphics g (picture);
    g.fillAll (juce::Colours::white);
    g.setColour (juce::Colours::black);
    for (int i = 0; i < 5; ++i)
    {
        g.setFont (fontOf (i % 2 == 1).withHeight (static_cast<float> (12 + 2 * i)));
        g.drawSingleLineText (juce::String::fromUTF8 ("EHT André Ключ スタジオ 日本語 مرحبا 한국 🎹 x"), 4,
                              20 + 22 * i);
    }
    support::keepPicture (picture, "typefaces");

    // The foot of an E is a full line of dark pixels right above the base line.
    float darkest = 1;
    for (int x = 0; x < 14; ++x)
        darkest = std::min (darkest, picture.getPixelAt (x, 19).getBrightness());
    EXPECT_LT (darkest, 0.2f);
    for (int x = 0; x < 14; ++x)
        EXPECT_EQ (picture.getPixelAt (x, 20), juce::Colours::white) << x;
}
