// ctest: address-only timeout=240
#include "foundation/ApplicationSettings.h"
#include "gui/pages/MIDIAliasEditPanel.h"
#include "gui/pages/MIDIAliasPanel.h"
#include "gui/pages/MIDIListPanel.h"
#include "gui/pages/MIDIRouterPanel.h"
#include "gui/pages/PageWindow.h"
#include "gui/pages/VirtualMIDIPanel.h"
#include "midi/virtual/VirtualPortsFixture.h"

using support::runUntil;

namespace Tr
{
namespace
{

// 60 ports and routes whose names are longer than a row is wide. Some of the names have no spaces.
class LongNames : public VirtualPortsFixture
{
protected:
    LongNames()
    {
        Tarv::ApplicationSettings::getInstance()->getSection ("MIDI.ports")->setBool ("ShowAll", true);
        const std::string names[] = { "Bühnenklavier im großen Saal der Philharmonie, linke Seite",
                                      "Orchestergrabenbeleuchtungssteuerungsgerätelautstärkeregler",
                                      "コンサートホール左側のステージピアノと予備の鍵盤、第二番" };
        for (int i = 0; i < 30; ++i)
        {
            const auto name = names[i % 3] + " " + std::to_string (i + 1);
            family.plug (true, name);
            family.plug (false, name);
            inputs.push_back (name);
        }
        manager.refreshDeviceList();
        for (size_t i = 0; i < 60; ++i)
            connect (in (inputs[i % 30].c_str()), out (inputs[(i * 7 + i / 30) % 30].c_str()));
        aliases().createAlias ("Hauptklavier für das große Konzert am Sonntagabend im Saal",
                               inputs[0].c_str(), MIDIAlias::input);
        aliases().createAlias ("日曜日の夜の演奏会のための主鍵盤と副鍵盤の両方", inputs[2].c_str(),
                               MIDIAlias::input);
    }

    ~LongNames() override
    {
        Tarv::ApplicationSettings::getInstance()->getSection ("MIDI.ports")->remove ("ShowAll");
    }

    void settle (PageWindow& window)
    {
        EXPECT_TRUE (runUntil ([&] { return window.isStill(); }));
        support::runMessages();
    }

    std::vector<std::string> inputs;
};

} // namespace

TEST_F (LongNames, fitOnEveryPage)
{
    for (const char* name : { "Klavier für Łukasz", "舞台左の鍵盤" })
        factory.addPortPair (name, false);

    {
        PageWindow window;
        window.open (std::make_unique<MIDIAliasPanel>());
        settle (window);
        window.keepPictures ("long-ports");
    }
    {
        PageWindow window;
        window.open (std::make_unique<MIDIAliasEditPanel> (
            *in ("Hauptklavier für das große Konzert am Sonntagabend im Saal")));
        settle (window);
        const auto* header = support::find<juce::Label> (
            window, [] (juce::Label& label) { return label.getText().startsWith ("MIDI INPUT Alias"); });
        ASSERT_NE (header, nullptr);
        EXPECT_TRUE (PageWindow::isWhole (*header));
        window.keepPictures ("long-assign", true);
    }
    {
        PageWindow window;
        window.open (std::make_unique<MIDIRouterPanel>());
        settle (window);
        window.keepPictures ("long-routes");
        window.click ("Edit");
        settle (window);
        window.keepPictures ("long-routes-edit");
        window.click ("Cancel");
        window.click ("+");
        settle (window);
        window.keepPictures ("long-route-add", true);
    }
    {
        PageWindow window;
        window.open (std::make_unique<VirtualMIDIPanel>());
        settle (window);
        window.keepPictures ("long-virtual");
    }
}

// The names differ in their last letters only.
TEST_F (LongNames, canBeToldApartInNarrowLists)
{
    juce::Component window;
    MIDIListPanel list (PortOrder::showInputs | PortOrder::showPorts);
    list.getViewport()->setScrollBarsShown (false, false);
    window.addAndMakeVisible (list);
    for (const int width : { 80, 120, 150, 200, 380 })
    {
        list.setSize (width, 120);
        const auto picture = support::pictureOf (list);
        const auto row = [&] (int index) { return picture.getClippedImage ({ 0, 30 * index, width, 30 }); };
        EXPECT_TRUE (support::hasInk (row (1), { width, 30 })) << width;
        EXPECT_FALSE (support::areEqual (row (1), row (2))) << width;
        support::keepPicture (picture, "long-list-" + std::to_string (width));
    }
}

// What follows an Arabic word is drawn to the right of it.
TEST_F (LongNames, keepTheOrderOfTheirWords)
{
    constexpr int width = 200, asWideAsTheWord = 25, firstRow = 20;
    family.plug (true, "بيانو A");
    family.plug (true, "بيانو B");
    manager.refreshDeviceList();
    juce::Component window;
    MIDIListPanel list (PortOrder::showInputs | PortOrder::showPorts);
    window.addAndMakeVisible (list);
    list.setSize (width, 32 * 30);
    const auto picture = support::pictureOf (list);
    support::keepPicture (picture, "list-with-arabic");
    const auto row = [&] (int index, int partWidth) {
        return picture.getClippedImage ({ 0, 30 * (firstRow + index), partWidth, 30 });
    };
    EXPECT_FALSE (support::areEqual (row (0, width), row (1, width)));
    EXPECT_TRUE (support::areEqual (row (0, asWideAsTheWord), row (1, asWideAsTheWord)));
}

} // namespace Tr
