// ctest: address-only
#include "gui/toolkit/pictures/BImages.h"

#include "gui/toolkit/look/TarvLookAndFeel.h"
#include "gui/toolkit/pictures/BDrawables.h"
#include "gui/toolkit/pictures/ImageScale.h"
#include "gui/toolkit/pictures/PictureCache.h"
#include "support/GuiTest.h"

using Tarv::BDrawables;
using Tarv::BImages;

namespace
{

struct Picture
{
    const char* name;
    float width, height;
};

constexpr Picture allPictures[] = {
    { "allenheath_logo_light", 60, 24 },
    { "animation_spinner_light", 320, 16 },
    { "close_button_light", 12, 12 },
    { "details_icon_light", 10, 16 },
    { "gear_light", 32, 32 },
    { "icon_directports_light", 30, 30 },
    { "icon_intmidiport_light", 30, 30 },
    { "icon_lock_light", 12, 16 },
    { "icon_log_light", 30, 30 },
    { "icon_midialias_light", 30, 30 },
    { "icon_midiport_light", 30, 30 },
    { "icon_networkmidi_light", 30, 30 },
    { "icon_router_light", 30, 30 },
    { "icon_translator_light", 30, 30 },
    { "icon_virtualport_light", 30, 30 },
    { "network_midi_logo_light", 60, 24 },
    { "router_arrow_light", 30, 30 },
    { "router_feedback_light", 30, 30 },
    { "rtpmidi_logo_light", 60, 24 },
    { "tarvlogo_bw_light", 60, 24 },
    { "tarvlogo_light", 32, 32 },
    { "trayicon", 64, 64 },
    { "trayicon_connected", 64, 64 },
    { "trayicon_connected50", 64, 64 },
    { "webconfigbutton_light", 20, 20 },
};

// Draws all pictures beside each other at one scale, on the background of the window.
juce::Image drawSheet (float scale)
{
    const auto size = [scale] (float length) { return juce::roundToInt (length * scale); };
    juce::Image sheet (juce::Image::RGB, size (340), size (240), true);
    juce::Graphics g (sheet);
    g.fillAll (TarvLookAndFeel::getWindowBackground());
    g.addTransform (juce::AffineTransform::scale (scale));
    float x = 4, y = 4, rowHeight = 0;
    for (const auto& picture : allPictures)
    {
        if (x + picture.width > 336)
        {
            x = 4;
            y += rowHeight + 6;
            rowHeight = 0;
        }
        const auto drawable = BDrawables::get (juce::String (picture.name) + ".svg");
        if (drawable != nullptr)
            drawable->draw (g, 1.0f, juce::AffineTransform::translation (x, y));
        x += picture.width + 6;
        rowHeight = std::max (rowHeight, picture.height);
    }
    return sheet;
}

} // namespace

TEST (BImages, allPicturesLoadInBothLooks)
{
    for (const bool dark : { false, true })
    {
        support::chooseLook (dark);
        for (const auto& picture : allPictures)
        {
            const auto drawable = BDrawables::get (juce::String (picture.name) + ".svg");
            ASSERT_NE (drawable, nullptr) << picture.name;
            EXPECT_EQ (drawable->getDrawableBounds(), juce::Rectangle<float> (picture.width, picture.height))
                << picture.name;

            const auto image = BImages::get (juce::String (picture.name) + ".png");
            EXPECT_EQ (getLogicalBounds (image), drawable->getDrawableBounds()) << picture.name;
            EXPECT_TRUE (support::hasInk (image, image.getBounds())) << picture.name;
        }
        for (const float scale : { 1.0f, 1.25f, 1.5f, 2.0f })
            support::keepPicture (drawSheet (scale), std::string (dark ? "dark" : "light") + "/pictures-"
                                                         + std::to_string (int (scale * 100)));
    }

    EXPECT_EQ (BDrawables::get ("nothing_light.svg"), nullptr);
    EXPECT_EQ (BDrawables::get ("nothing_light.png"), nullptr);
    EXPECT_FALSE (BImages::get ("nothing_light.png").isValid());
}

TEST (BImages, followLookAndDensity)
{
    support::chooseLook (false);
    const auto light = BImages::get ("router_arrow_light.png");
    EXPECT_EQ (BImages::get ("router_arrow_light.png"), light); // the same picture, not drawn again
    const auto tray = BDrawables::get ("trayicon.SVG");
    EXPECT_NE (tray, nullptr);

    support::chooseLook (true);
    const auto dark = BImages::get ("router_arrow_light.png");
    EXPECT_EQ (light.getPixelAt (15, 15), juce::Colour (0xff404040));
    EXPECT_EQ (dark.getPixelAt (15, 15), juce::Colour (0xffd8dde0));
    EXPECT_EQ (BDrawables::get ("trayicon.SVG"), tray);

    for (const auto& [density, scale] :
         { std::pair (1.0, 1), { 1.09, 1 }, { 1.1, 2 }, { 1.5, 2 }, { 2.0, 2 }, { 2.1, 3 } })
        EXPECT_EQ (BImages::scaleFor (density), scale) << density;

    // The zoom can make displays denser while the program runs.
    support::chooseScale (150);
    const auto dense = BImages::get ("router_arrow_light.png");
    support::chooseScale (100);
    EXPECT_EQ (getImageScale (dense), 2.0);
    EXPECT_EQ (dense.getBounds(), juce::Rectangle<int> (60, 60));
    EXPECT_EQ (getLogicalBounds (dense), light.getBounds().toFloat());
    EXPECT_EQ (getImageScale (BImages::get ("router_arrow_light.png")), 1.0);
}

TEST (BImages, cacheKeepsWhatIsInUse)
{
    auto& cache = PictureCache<juce::Image>::getInstance();
    const auto now = juce::Time::getApproximateMillisecondCounter();
    auto held = juce::Image (juce::Image::RGB, 1, 1, true);
    cache.add ("held", held);
    cache.add ("free", juce::Image (juce::Image::RGB, 1, 1, true));

    cache.purge (now + 4900);
    EXPECT_NE (cache.find ("free"), nullptr);
    cache.purge (now + 100000);
    EXPECT_EQ (cache.find ("free"), nullptr);
    ASSERT_NE (cache.find ("held"), nullptr);

    held = {};
    cache.purge (now + 200000);
    EXPECT_EQ (cache.find ("held"), nullptr);
}
