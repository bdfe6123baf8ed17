#include "gui/toolkit/look/TarvLookAndFeel.h"

#include "foundation/ApplicationSettings.h"
#include "foundation/Singleton.h"
#include "foundation/system/DarkMode.h"
#include "gui/toolkit/look/Typefaces.h"
#include "platform/keyboard.h"

using Tarv::ApplicationSettings;

static constinit Tarv::Singleton<TarvLookAndFeel> theLook{ "TarvLookAndFeel" };

static constexpr auto settingsSection = "Current";
static constexpr auto darkModeKey = "DarkMode";

static constexpr uint32_t darkBackground = 0xff263238;

void TarvLookAndFeel::ensureInstalled()
{
    if (theLook.getExisting() != nullptr)
        return;
    juce::Desktop::getInstance().setDefaultLookAndFeel (theLook.get());
    platform::guardKeyboard();
}

TarvLookAndFeel* TarvLookAndFeel::instance()
{
    return theLook.getExisting();
}

juce::Colour TarvLookAndFeel::getWindowBackground()
{
    ensureInstalled();
    return theLook.get()->getCurrentColourScheme().getUIColour (ColourScheme::windowBackground);
}

bool TarvLookAndFeel::isDarkLook()
{
    return getWindowBackground() == juce::Colour (darkBackground);
}

TarvLookAndFeel::DarkMode TarvLookAndFeel::getDarkMode()
{
    auto* settings = ApplicationSettings::getExisting();
    const auto stored = settings != nullptr ? settings->getString (settingsSection, darkModeKey) : "";
    return stored == "light" ? light : stored == "dark" ? dark : automatic;
}

void TarvLookAndFeel::setDarkMode (DarkMode mode)
{
    if (mode == getDarkMode())
        return;

    auto* section = ApplicationSettings::getInstance()->getSection (settingsSection);
    if (mode == automatic)
        section->remove (darkModeKey);
    else
        section->setString (darkModeKey, mode == dark ? "dark" : "light");

    if (auto* look = instance())
        look->refresh();
}

TarvLookAndFeel::TarvLookAndFeel() : LookAndFeel_V4 (makeColourScheme (wantsDark()))
{
    setColours();
    followDesktop();
    juce::Desktop::getInstance().addFocusChangeListener (this);
}

TarvLookAndFeel::~TarvLookAndFeel()
{
    theLook.deleted (this);
    if (auto* watcher = Tr::HotplugWatcher::getExisting())
        watcher->removeListener (this);
    cancelPendingUpdate();
    juce::Desktop::getInstance().removeFocusChangeListener (this);
    if (&juce::LookAndFeel::getDefaultLookAndFeel() == this)
        juce::Desktop::getInstance().setDefaultLookAndFeel (nullptr);
}

bool TarvLookAndFeel::wantsDark()
{
    const auto mode = getDarkMode();
    return mode == automatic ? Tarv::isSystemDarkMode() : mode == dark;
}

void TarvLookAndFeel::followDesktop()
{
    if (getDarkMode() == automatic)
        Tr::HotplugWatcher::instance()->addListener (this);
    else if (auto* watcher = Tr::HotplugWatcher::getExisting())
        watcher->removeListener (this);
}

void TarvLookAndFeel::onHotplug (int32_t)
{
    refresh();
}

void TarvLookAndFeel::onHotplugRepeat (int32_t)
{
    refresh();
}

int32_t TarvLookAndFeel::getHotplugKinds()
{
    return Tr::HotplugWatcher::colourScheme;
}

void TarvLookAndFeel::handleAsyncUpdate()
{
    followDesktop();
    const bool wanted = wantsDark();
    if (wanted == isDarkLook())
        return;

    setColourScheme (makeColourScheme (wanted));
    setColours(); // after the scheme, which sets all of JUCE's colours
    juce::Desktop::getInstance().setDefaultLookAndFeel (this); // notifies all windows
}

TarvLookAndFeel::ColourScheme TarvLookAndFeel::makeColourScheme (bool dark)
{
    const uint32_t background = dark ? darkBackground : 0xffffffff;
    const uint32_t text = dark ? 0xffffffff : 0xff000000;
    return { background, background, background, dark ? 0xff606060 : 0xffc0c0c0, text, 0xffa3cc4c,
             text,       0xffa3cc4c, text };
}

void TarvLookAndFeel::setColours()
{
    constexpr uint32_t green = 0xffa3cc4c, darkGreen = 0xff6d8f24, white = 0xffffffff, black = 0xff000000;
    const bool isDark =
        getCurrentColourScheme().getUIColour (ColourScheme::windowBackground).getARGB() == darkBackground;
    const uint32_t grey = isDark ? 0xff606060 : 0xffc0c0c0;
    const uint32_t faintGrey = isDark ? 0x80606060 : 0x80c0c0c0;

    const struct
    {
        int id;
        uint32_t colour;
    } own[] = {
        { juce::TextButton::buttonColourId, green },
        { juce::TextButton::buttonOnColourId, darkGreen },
        { juce::TextButton::textColourOffId, white },
        { juce::TextButton::textColourOnId, white },
        { juce::ToggleButton::tickColourId, green },
        { juce::ScrollBar::thumbColourId, 0xff808080 },
        { backgroundColourId, isDark ? darkBackground : white },
        { layoutLineColourId, grey },
        { contentBorderColourId, grey },
        { buttonOutlineColourId, grey },
        { buttonDisabledColourId, grey },
        { buttonDisabledOutlineColourId, faintGrey },
        { outlineButtonTextColourId, isDark ? green : darkGreen },
        { outlineButtonTextOnColourId, white },
        { separatorColourId, grey },
        { selectedRowColourId, green },
        { selectedRowTextColourId, white },
        { switchOnColourId, green },
        { switchOffColourId, 0xffc0c0c0 },
        { switchKnobColourId, white },
        { textEditorDisabledBackgroundColourId, isDark ? 0xff505050 : 0xffe0e0e0 },
        // Not green, because only buttons are green.
        { juce::TooltipWindow::backgroundColourId, isDark ? 0xff484848 : white },
        { juce::TooltipWindow::outlineColourId, isDark ? white : black },
        { juce::HyperlinkButton::textColourId, isDark ? 0xff8cbeff : 0xff2600b7 },
        { badgeBackgroundLightColourId, 0 },
        { badgeBackgroundDarkColourId, 0 },
        { badgeFillLightColourId, green },
        { badgeFillDarkColourId, green },
        { badgeOutlineLightColourId, black },
        { badgeOutlineDarkColourId, white },
        { badgeTextLightColourId, white },
        { badgeTextDarkColourId, white },
    };

    for (const auto& entry : own)
        setColour (entry.id, juce::Colour (entry.colour));
}

juce::Typeface::Ptr TarvLookAndFeel::getTypefaceForFont (const juce::Font& font)
{
    if (font.getTypefaceName() == juce::Font::getDefaultSansSerifFontName())
        return programTypeface (font.isBold());
    return LookAndFeel_V4::getTypefaceForFont (font);
}
