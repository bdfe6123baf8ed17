// ctest: address-only
#include "gui/toolkit/look/WindowBounds.h"

#include "foundation/ApplicationSettings.h"
#include "foundation/juce/JuceText.h"
#include "foundation/system/SystemPaths.h"
#include "gui/toolkit/look/JuceStreams.h"
#include "gui/toolkit/look/PathMacros.h"
#include "support/GuiTest.h"
#include "support/OtherDesktops.h"

using juce::Rectangle;

TEST (WindowBounds, windowsStayWithinReach)
{
    const Rectangle<int> one (0, 0, 1000, 800), two (-1000, -100, 2000, 900);

    const struct
    {
        Rectangle<int> desktop, stored, expected;
    } cases[] = {
        { one, { 100, 50, 300, 200 }, { 100, 50, 300, 200 } },
        { one, { -100, -66, 300, 200 }, { -100, -66, 300, 200 } }, // A third of the window is outside.
        { one, { -101, -67, 300, 200 }, { 0, 0, 300, 200 } },
        { one, { 901, 735, 300, 200 }, { 700, 600, 300, 200 } },
        { two, { -900, -90, 300, 200 }, { -900, -90, 300, 200 } }, // on the left one of two monitors
        { two, { -1200, 5000, 300, 200 }, { -1000, 600, 300, 200 } },
        { {}, { -5000, 7, 300, 200 }, { -5000, 7, 300, 200 } },
    };

    for (const auto& [desktop, stored, expected] : cases)
        EXPECT_EQ (keepOnDesktop (stored, desktop), expected) << stored.toString();
}

TEST (WindowBounds, areKeptInTheSettings)
{
    auto* section = Tarv::ApplicationSettings::getInstance()->getSection ("Windows");
    const auto display = juce::Desktop::getInstance().getDisplays().getPrimaryDisplay()->totalArea;
    juce::Component window;

    restoreWindowBounds (window, nullptr, true, "Windows", "Log", 300, 200);
    EXPECT_EQ (window.getBounds(), display.withSizeKeepingCentre (300, 200));

    window.setBounds (40, 60, 500, 400);
    storeWindowBounds (window, false, "Windows", "Log");
    EXPECT_TRUE (section->has ("LogTop"));
    EXPECT_FALSE (section->has ("LogWidth"));
    restoreWindowBounds (window, nullptr, true, "Windows", "Log", 300, 200);
    EXPECT_EQ (window.getBounds(), Rectangle<int> (40, 60, 300, 200));

    window.setBounds (41, 61, 500, 400);
    storeWindowBounds (window, true, "Windows", "Log");
    restoreWindowBounds (window, nullptr, true, "Windows", "Log", 300, 200);
    EXPECT_EQ (window.getBounds(), Rectangle<int> (41, 61, 500, 400));

    window.setBounds ({}); // as when the display ends before the program
    storeWindowBounds (window, true, "Windows", "Log");
    restoreWindowBounds (window, nullptr, true, "Windows", "Log", 300, 200);
    EXPECT_EQ (window.getBounds(), Rectangle<int> (41, 61, 500, 400));
    for (const auto* key : { "LogLeft", "LogTop", "LogWidth", "LogHeight" })
        section->setInt (key, 0); // Earlier versions stored these values in that case.
    restoreWindowBounds (window, nullptr, true, "Windows", "Log", 300, 200);
    EXPECT_EQ (window.getBounds(), display.withSizeKeepingCentre (300, 200));

    juce::Component owner;
    owner.setBounds (100, 100, 400, 300);
    owner.setVisible (true);
    window.setSize (100, 100);
    restoreWindowBounds (window, &owner, true, "Windows", "Box", 0, 0);
    EXPECT_EQ (window.getBounds(), Rectangle<int> (250, 200, 100, 100));
    owner.setVisible (false);
    EXPECT_FALSE (centreOverComponent (window, &owner));
}

TEST (ScaleFactor, leavesNothingCutOff)
{
    struct Framed : juce::Component
    {
        void paint (juce::Graphics& g) override
        {
            g.fillAll (juce::Colours::green);
            g.setColour (juce::Colours::red);
            g.fillRect (getLocalBounds().removeFromBottom (20).removeFromRight (20));
        }
    } window;

    window.setBounds (200, 100, 400, 300);
    window.addToDesktop (0);
    window.setVisible (true);
    for (const int zoom : { 150, 200, 75, 100 })
    {
        setZoom (zoom);
        EXPECT_EQ (window.getWidth(), 400);
        EXPECT_EQ (window.getHeight(), 300);
        const auto corner = juce::Point<int> (200, 100) + (juce::Point<int> (390, 290) * zoom / 100);
        EXPECT_TRUE (support::runUntil (
            [&] { return support::pictureOfScreen().getPixelAt (corner.x, corner.y) == juce::Colours::red; }))
            << zoom;
    }

    window.setSize (1200, 900);
    setZoom (200); // The screen is too small for this zoom.
    EXPECT_EQ (window.getBounds(), Rectangle<int> (0, 0, 800, 600));
    setZoom (0);
}

// Without a zoom (0), the scale factor of the desktop applies.
TEST (ScaleFactor, followsTheZoomAndTheDesktop)
{
    const struct
    {
        int zoom;
        const char* resources;
        float factor;
    } cases[] = { { 150, "", 1.5f },
                  { 0, "", 1.0f },
                  { 0, "Xft.antialias:\t1\nXft.dpi:\t168\n", 1.75f },
                  { 100, "Xft.dpi:\t168\n", 1.0f },
                  { 0, "Xft.dpi: 121.5", 1.25f },
                  { 0, "Xft.dpi:\t72", 1.0f },
                  { 0, "Xft.dpi:\tinf\n*Xft.dpi:\t192\n", 1.0f } };

    for (const auto& [zoom, resources, factor] : cases)
    {
        support::setResources (resources);
        setZoom (zoom);
        EXPECT_FLOAT_EQ (juce::Desktop::getInstance().getGlobalScaleFactor(), factor)
            << zoom << ' ' << resources;
    }
    support::setResources ("");
}

TEST (JuceStreams, carryBytesForTheProgram)
{
    juce::MemoryOutputStream target;
    BJuceOutputStream writer (target);
    EXPECT_TRUE (writer.write ("hub\0x", 5));

    juce::MemoryInputStream source (target.getData(), target.getDataSize(), false);
    BJuceInputStream reader (source);
    char bytes[8];
    EXPECT_EQ (reader.available(), 5);
    EXPECT_EQ (reader.read (bytes, 2), 2);
    EXPECT_EQ (reader.available(), 3);
    EXPECT_EQ (reader.read (bytes, 8), 3);
    EXPECT_EQ (reader.read (bytes, 8), 0);
}

TEST (PathMacros, knowTheFoldersOfTheUser)
{
    EXPECT_EQ (Tarv::fromJuce (expandPathMacros ("%APPDATA%/Hub//a.tkss")),
               Tarv::getAppDataFolder() + "/Hub/a.tkss");
    EXPECT_EQ (expandPathMacros ("%USERDOCS%"), getUserDocumentsPath());
}

// JUCE would read beyond the end of a text that ends in the middle of a character.
TEST (JuceText, incompleteCharactersDoNoHarm)
{
    for (const auto* text : { "hub", "Andr\xC3\xA9", "\xE3\x82\xB9", "" })
        EXPECT_EQ (Tarv::fromJuce (Tarv::toJuce (text)), text);
    for (const auto* text : { "Andr\xC3", "x\xE3\x82", "\xF0", "a\xFF" })
    {
        const auto converted = Tarv::toJuce (text);
        EXPECT_TRUE (juce::CharPointer_UTF8::isValidString (converted.toRawUTF8(), 99)) << text;
    }
}
