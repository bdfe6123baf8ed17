// ctest: address-only
#include "gui/toolkit/look/TarvLookAndFeel.h"

#include "foundation/ApplicationSettings.h"
#include "gui/toolkit/look/Drawing.h"
#include "gui/toolkit/panels/SolidComponent.h"
#include "platform/desktop.h"
#include "support/GuiTest.h"

using Look = TarvLookAndFeel;
using Tarv::ApplicationSettings;

static void turnDesktop (bool dark)
{
    Tr::HotplugWatcher::instance()->desktopChanged (platform::storeDesktop ({}, dark));
}

static bool followsTo (bool dark)
{
    return support::runUntil ([=] { return Look::isDarkLook() == dark; });
}

TEST (TarvLookAndFeel, readsAndStoresTheChoice)
{
    auto* section = ApplicationSettings::getInstance()->getSection ("Current");
    for (const auto& [stored, mode] : { std::pair ("light", Look::light),
                                        { "dark", Look::dark },
                                        { "Dark", Look::automatic },
                                        { "auto", Look::automatic },
                                        { "", Look::automatic } })
    {
        section->setString ("DarkMode", stored);
        EXPECT_EQ (Look::getDarkMode(), mode) << stored;
    }

    Look::setDarkMode (Look::dark);
    EXPECT_EQ (section->getString ("DarkMode"), "dark");
    Look::setDarkMode (Look::automatic);
    EXPECT_FALSE (section->has ("DarkMode"));
}

TEST (TarvLookAndFeel, followsTheDesktopUnlessTheUserChose)
{
    Look::ensureInstalled();
    SolidComponent panel ("panel");
    panel.setSize (10, 10);
    panel.addToDesktop (0);
    const auto colour = [&] { return support::pictureOf (panel).getPixelAt (5, 5).getARGB(); };

    ASSERT_TRUE (followsTo (false));
    EXPECT_EQ (colour(), 0xffffffffu);
    turnDesktop (true);
    ASSERT_TRUE (followsTo (true));
    EXPECT_EQ (colour(), 0xff263238u);

    Look::setDarkMode (Look::light);
    ASSERT_TRUE (followsTo (false));
    turnDesktop (false);
    turnDesktop (true);
    EXPECT_FALSE (Look::isDarkLook());
    Look::setDarkMode (Look::automatic);
    EXPECT_TRUE (followsTo (true));
}

TEST (Drawing, blendsColours)
{
    const juce::Colour grey (0xffc0c0c0), green (0xffa3cc4c);
    EXPECT_EQ (interpolateColour (grey, green, 0.5f).getARGB(), 0xffb2c686u);
    EXPECT_EQ (interpolateColour (grey, green, -1), grey);
    EXPECT_EQ (interpolateColour (grey, green, 1), green);
    EXPECT_EQ (interpolateColour (juce::Colour(), green, 0.5f).getAlpha(), 128);
}

// A frame has one colour, without blended pixels between it and the background.
TEST (Drawing, framesAreSharpAtEveryScale)
{
    struct Framed : juce::Component
    {
        void paint (juce::Graphics& g) override
        {
            g.setColour (juce::Colours::black);
            PixelGrid (g, *this).drawFrame (getLocalBounds());
        }
    };

    juce::Component window;
    Framed framed;
    window.setSize (40, 40);
    window.addAndMakeVisible (framed);
    for (const float scale : { 1.0f, 1.25f, 1.5f, 1.75f, 2.0f })
        for (int place = 1; place < 5; ++place)
        {
            framed.setBounds (place, place, 20 + place, 10);
            const auto picture = support::pictureOf (window, scale);
            for (int y = 0; y < picture.getHeight(); ++y)
                for (int x = 0; x < picture.getWidth(); ++x)
                    ASSERT_TRUE (picture.getPixelAt (x, y).getAlpha() % 255 == 0)
                        << scale << ", " << place << ": " << x << ", " << y;
        }
}
