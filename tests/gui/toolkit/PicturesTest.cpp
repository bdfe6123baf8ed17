// ctest: address-only
#include "foundation/ApplicationSettings.h"
#include "gui/toolkit/look/Fonts.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"
#include "gui/toolkit/panels/BImageTileBar.h"
#include "gui/toolkit/panels/LayoutLine.h"
#include "gui/toolkit/panels/TarvVerticalScrollbox.h"
#include "gui/toolkit/pictures/Spinner.h"
#include "gui/toolkit/rows/SubPanelEnumPropertyComponent.h"
#include "gui/toolkit/rows/TarvBooleanPropertyComponent.h"
#include "gui/toolkit/rows/TarvEnumPropertyComponent.h"
#include "gui/toolkit/rows/TarvLinkPropertyComponent.h"
#include "gui/toolkit/rows/TarvTextEditorPropertyComponent.h"
#include "gui/toolkit/rows/TarvTextPropertyComponent.h"
#include "gui/toolkit/stack/RootWindowController.h"
#include "gui/toolkit/stack/ToolbarSubWindowContent.h"
#include "gui/toolkit/widgets/MultilineLabel.h"
#include "gui/toolkit/widgets/TarvBadge.h"
#include "gui/toolkit/widgets/TarvOutlineToggleButton.h"
#include "gui/toolkit/widgets/ToggleButtonOnOffSlider.h"
#include "gui/toolkit/widgets/ToggleButtonWithBackground.h"
#include "platform/desktop.h"
#include "support/GuiPictures.h"

#include <gmock/gmock.h>

// Draws every part of the toolkit. The pictures are stored for people to look at, and checked for parts that
// are missing or out of place.

using support::keepPictures;

namespace
{

const auto deviceName =
    juce::String::fromUTF8 ("Andr\u00e9 \u041a\u043b\u044e\u0447 \u30b9\u30bf\u30b8\u30aa");

// Lays its children out below each other, each at its own size.
class Column : public SolidComponent
{
public:
    explicit Column (int width)
    {
        setSize (width, 16);
        addToDesktop (0);
        setVisible (true);
    }

    template <typename Part, typename... Arguments>
    Part* add (int width, int height, Arguments&&... arguments)
    {
        auto* part = adopt (std::make_unique<Part> (std::forward<Arguments> (arguments)...));
        part->setBounds (16, getHeight(), width, height);
        setSize (getWidth(), getHeight() + height + 12);
        parts.push_back (part);
        return part;
    }

    std::vector<juce::Component*> parts;
};

struct ClickListener : TarvButtonPropertyComponent::Listener
{
    void buttonPropertyClicked (TarvButtonPropertyComponent*) override {}
};

// A main window with its tile bar, over which pages open.
struct Window : juce::Component
{
    explicit Window (int width, int height) : controller (*this)
    {
        setSize (width, height);
        addAndMakeVisible (tiles);
        tiles.setBounds (0, 0, width, 62);
        addToDesktop (0);
        setVisible (true);
    }

    ~Window() override { deleteAllChildren(); }

    void resized() override { tiles.setSize (getWidth(), 62); }

    void paint (juce::Graphics& g) override { g.fillAll (TarvLookAndFeel::getWindowBackground()); }

    BImageTileBar& tiles = *new BImageTileBar (nullptr);
    RootWindowController controller;
};

} // namespace

TEST (Pictures, widgets)
{
    Column column (260);
    column.add<TarvLabel> (220, 24, "Label: " + deviceName);
    column.add<TarvLabel> (220, 24, deviceName)->setFont (makeFont (15, juce::Font::bold));
    column.add<TarvButton> (120, 30, "Connect")->setClickingTogglesState (true);
    column.add<TarvButton> (220, 30, deviceName);
    column.add<TarvButton> (30, 30, "+")->setStyle ({ .ellipse = true });
    column.add<TarvButton> (120, 30, "Outline")->setStyle ({ .drawOutline = true, .noFill = true });
    column.add<TarvOutlineToggleButton> (120, 30, "Advanced");
    column.add<TarvCheckBox> (220, 30, "Check box");
    column.add<TarvCheckBox> (220, 30, "Radio button", 7);
    auto* mark = column.add<ToggleButtonWithBackground> (10, 30, "Delete", juce::Colour (0xffff3030));
    for (const int id : { juce::ToggleButton::textColourId, juce::ToggleButton::tickColourId })
        mark->setColour (id, juce::Colours::white);
    mark->fitWidthToText();
    column.add<ToggleButtonOnOffSlider> (48, 30)->setAnimated (false);
    column.add<ToggleButtonOnOffSlider> (220, 30, "Switch with text")->setAnimated (false);
    column.add<TarvTextEditor> (220, 28)->setText ("Editable text", false);
    auto* text = column.add<MultilineLabel> (220, 60);
    text->setText ("A long text that wraps at the end of each line and can be selected and copied.");
    text->fitHeight();
    column.add<TarvBadge> (24, 24, "3")->setInsets ({ 1, 1, 1, 1 });
    column.add<LayoutLine> (220, 1);
    column.add<Spinner> (16, 16);
    support::keepStates (column.parts, "widgets");
}

TEST (Pictures, rows)
{
    ClickListener listener;
    Column column (432);
    const int width = 400;

    column.add<TarvTextPropertyComponent> (width, 26, 26, 0, "Text row: " + deviceName);
    auto* values = column.add<TarvTextPropertyComponent> (width, 40, 40, 0, "Name above its value");
    values->setValueText ("The value: " + deviceName);
    values->separatorStyle = TarvPropertyComponentBase::thinSeparator;
    auto* beside = column.add<TarvTextPropertyComponent> (width, 26, 26, 0, "Name beside its value");
    beside->setValueText ("192.168.100.200");
    beside->valueBesideName = beside->boldLabel = true;
    beside->separatorStyle = TarvPropertyComponentBase::thickSeparator;
    column.add<TarvBooleanPropertyComponent> (width, 32, "On/off row", true, nullptr, 1);
    column.add<TarvTextEditorPropertyComponent> (width, 28, deviceName, nullptr);
    column.add<TarvButtonPropertyComponent> (width, 30, 30, 1, "Row that can be clicked", &listener);
    column.add<TarvImageButtonPropertyComponent> (width, 30, "Row with a picture", "icon_log_light.svg",
                                                  20.0f, &listener, 1);
    column.add<TarvLinkPropertyComponent> (width, 24, juce::URL ("http://example.org/manual"));
    auto* further = column.add<SubPanelPropertyComponent> (width, 32, "Leads to another page", &listener, 1);
    further->setExtraButton ("Rename", nullptr, "1");
    auto* choice =
        column.add<SubPanelEnumPropertyComponent> (width, 36, "Preferred protocol", 1, nullptr, nullptr);
    choice->addChoice ("Network MIDI 2.0");
    choice->setSelectedIndex (0);
    column.add<TarvEnumPropertyComponent> (width, 26, std::array<juce::String, 3>{ "First", "", "Third" }, 2,
                                           nullptr);
    support::keepStates (column.parts, "rows");
}

namespace
{

std::unique_ptr<Window> openPage()
{
    static ClickListener listener;
    auto window = std::make_unique<Window> (400, 500);
    for (const auto& [name, picture] :
         { std::pair ("Ports", "icon_midiport_light.svg"),
           std::pair ("Virtual", "icon_virtualport_light.svg"), std::pair ("Router", "icon_router_light.svg"),
           std::pair ("Log", "icon_log_light.svg") })
        window->tiles.addTile (1, name, picture);

    auto content = std::make_unique<juce::PropertyPanel>();
    auto* choice = new SubPanelEnumPropertyComponent ("Preferred protocol", 4, nullptr, nullptr);
    choice->addChoice ("Network MIDI 2.0");
    choice->setSelectedIndex (0);
    content->addSection ("General",
                         { new TarvBooleanPropertyComponent ("Start with the computer", true, nullptr, 1),
                           new TarvBooleanPropertyComponent ("Check for updates", false, nullptr, 2), choice,
                           new TarvTextEditorPropertyComponent (deviceName, nullptr),
                           new TarvEnumPropertyComponent ({ "First", "", "Third" }, 2, nullptr),
                           new TarvLinkPropertyComponent (juce::URL ("http://example.org/manual")) });
    juce::Array<juce::PropertyComponent*> devices;
    for (int i = 0; i < 20; ++i)
        devices.add (new TarvButtonPropertyComponent (30, i, deviceName + " " + juce::String (i), &listener));
    content->addSection ("Devices", devices);

    auto* page = new ToolbarSubWindowContent (std::move (content), "Settings of " + deviceName);
    page->setContentInsets ({ 0, 6, 10, 4 });
    window->controller.pushSubWindow (page);
    page->getTopBar()->showButton (TopBarPanel::rightButton, "Done");
    EXPECT_TRUE (
        support::runUntil ([] { return ! juce::Desktop::getInstance().getAnimator().isAnimating(); }));
    support::runMessages();
    return window;
}

} // namespace

TEST (Pictures, page)
{
    const auto window = openPage();
    EXPECT_THAT (support::faultsOfLayout (*window), testing::IsEmpty());
    keepPictures (*window, "page");

    window->controller.popSubWindow();
    ASSERT_TRUE (support::runUntil ([&] { return window->getNumChildComponents() == 1; }));
    ASSERT_TRUE (
        support::runUntil ([] { return ! juce::Desktop::getInstance().getAnimator().isAnimating(); }));
    keepPictures (*window, "main");
}

// When the look of the desktop changes, an open page must look like one that is opened afterwards.
TEST (Pictures, anOpenPageFollowsTheDesktop)
{
    TarvLookAndFeel::setDarkMode (TarvLookAndFeel::automatic);
    for (const bool dark : { false, true })
    {
        const auto turnTo = [] (bool wanted)
        {
            Tr::HotplugWatcher::instance()->desktopChanged (platform::storeDesktop ({}, wanted));
            ASSERT_TRUE (support::runUntil ([=] { return TarvLookAndFeel::isDarkLook() == wanted; }));
            support::runMessages();
        };
        turnTo (! dark);
        const auto opened = openPage();
        turnTo (dark);
        EXPECT_TRUE (support::areEqual (support::pictureOf (*opened), support::pictureOf (*openPage())))
            << dark;
    }
}

TEST (Pictures, menuAndTooltip)
{
    support::inBothLooks (
        []
        {
            const std::string look = TarvLookAndFeel::isDarkLook() ? "-dark" : "-light";
            const auto window = openPage();
            window->toFront (true); // A menu closes when the program is not the active one.
            ASSERT_TRUE (support::runUntil ([] { return juce::Process::isForegroundProcess(); }));
            juce::PopupMenu more, menu;
            more.addItem (5, "Studio");
            menu.addSectionHeader ("Ports");
            menu.addItem (1, deviceName);
            menu.addItem (2, "Ticked", true, true);
            menu.addItem (3, "Disabled", false);
            menu.addSeparator();
            menu.addSubMenu ("Projects", more);
            menu.addItem (4, "Quit");
            menu.showMenuAsync (juce::PopupMenu::Options().withTargetScreenArea ({ 100, 100, 1, 1 }));
            ASSERT_TRUE (support::runUntil (
                [] { return juce::ModalComponentManager::getInstance()->getNumModalComponents() > 0; }));
            auto* shown = juce::ModalComponentManager::getInstance()->getModalComponent (0);
            support::moveMouse (*shown, { 30, 50 });
            const auto picture = support::pictureOnScreen (*shown);
            EXPECT_TRUE (support::hasInk (picture, picture.getBounds().reduced (8)));
            support::keepPicture (picture, "menu" + look);
            juce::PopupMenu::dismissAllActiveMenus();
            support::runMessages();

            support::moveMouse (*window, { 5, 5 }); // JUCE soon hides a tip if the mouse is over no component
            for (const auto& [name, text] :
                 { std::pair ("tooltip", "A short hint"),
                   { "tooltip-long",
                     "A hint that is so long that it needs a second line, which begins below the "
                     "first one and stands in the middle like it." } })
            {
                juce::TooltipWindow tip;
                tip.displayTip ({ 300, 300 }, text);
                EXPECT_LE (tip.getWidth(), 414);
                support::keepPicture (support::pictureOnScreen (tip), name + look);
            }
        });
}
