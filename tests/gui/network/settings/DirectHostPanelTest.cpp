// ctest: address-only
#include "gui/network/settings/DirectHostPanel.h"

#include "foundation/ApplicationSettings.h"
#include "gui/pages/PageWindow.h"
#include "midi/ports/ManagerFixture.h"
#include "netmidi/ports/AbsentFriend.h"

using support::runUntil;

namespace Tr
{
namespace
{

class DirectPorts : public ManagerFixture
{
protected:
    DirectPorts()
    {
        Tarv::ApplicationSettings::getInstance();
        manager.setStopped (false);
    }

    ~DirectPorts() override
    {
        window.reset();
        delete M2NetDirectHostProvider::getExisting();
        delete M2NetHostFactory::getExisting();
    }

    void open()
    {
        page = &window->open (std::make_unique<DirectHostPanel>());
        ASSERT_TRUE (runUntil ([&] { return window->isStill(); }));
    }

    // Returns a line for each row: the name, the status and the switch, such as "Piano|Pending|on red".
    std::string describe()
    {
        std::vector<const DirectHostProviderGUIEntry*> rows;
        for (const auto* child : page->getChildren())
            if (const auto* row = dynamic_cast<const DirectHostProviderGUIEntry*> (child);
                row != nullptr && ! row->isDeleted())
                rows.push_back (row);
        std::sort (rows.begin(), rows.end(), [] (auto* a, auto* b) { return a->getY() < b->getY(); });
        std::string text;
        for (const auto* row : rows)
        {
            std::string labels;
            for (const auto* child : row->getChildren())
                if (const auto* label = dynamic_cast<const juce::Label*> (child))
                    labels += label->getText().toStdString() + "|";
            auto& expose = getSwitch (*row);
            text += labels + (expose.getToggleState() ? "on" : "off")
                    + (expose.isColourSpecified (TarvLookAndFeel::switchOnColourId) ? " red\n" : "\n");
        }
        return text;
    }

    static juce::Button& getSwitch (const juce::Component& row)
    {
        return *support::find<juce::Button> (const_cast<juce::Component&> (row),
                                             [] (juce::Button&) { return true; });
    }

    void expect (const std::string& rows)
    {
        if (! runUntil ([&] { return describe() == rows; }))
            ADD_FAILURE() << "expected\n" << rows << "but there is\n" << describe();
    }

    bool isEmptyTextShown()
    {
        return support::find<juce::Label> (
                   *page, [] (juce::Label& label)
                   { return label.isVisible() && label.getText().startsWith ("No MIDI ports"); })
               != nullptr;
    }

    std::unique_ptr<PageWindow> window = std::make_unique<PageWindow>();
    DirectHostPanel* page = nullptr;
};

} // namespace

TEST_F (DirectPorts, followThePortsAndTheUser)
{
    open();
    EXPECT_TRUE (runUntil ([&] { return isEmptyTextShown(); }));
    window->keepPictures ("direct-ports-none");

    plug (true, "beta");
    plug (false, "gamma");
    plug (true, "Alpha");
    plug (false, "Alpha");
    expect ("Alpha||off\nbeta|(INPUT only)|off\ngamma|(OUTPUT only)|off\n");
    EXPECT_FALSE (isEmptyTextShown());

    auto* beta = support::find<DirectHostProviderGUIEntry> (*page, [] (DirectHostProviderGUIEntry& row)
                                                            { return row.getPort().name == "beta"; });
    ASSERT_NE (beta, nullptr);
    support::click (getSwitch (*beta));
    expect ("Alpha||off\nbeta|(INPUT only)|on\ngamma|(OUTPUT only)|off\n");
    unplug (true, "beta");
    unplug (false, "gamma");
    expect ("Alpha||off\nbeta|Pending (INPUT only)|on red\n");
    plug (true, "A very long name of a port, longer than any row of this page is wide: Größe 琴");
    EXPECT_TRUE (runUntil ([&] { return describe().starts_with ("A very"); }));
    window->keepPictures ("direct-ports");
    plug (true, "beta");
    EXPECT_TRUE (runUntil ([&] { return describe().ends_with ("beta|(INPUT only)|on\n"); }));
    unplug (true, "beta");
    EXPECT_TRUE (runUntil ([&] { return describe().ends_with ("on red\n"); }));
    support::click (getSwitch (*beta));
    EXPECT_TRUE (runUntil ([&] { return describe().ends_with ("Alpha||off\n"); }));
}

TEST_F (DirectPorts, canBeOfferedWhileTheirComputerIsOff)
{
    // The ports of devices that call over Network MIDI 2.0 are never offered there.
    auto& hosts = *M2NetHostFactory::getInstance();
    hosts.virtualPortsDefault = true;
    NetMIDIDeviceIdentity laptop;
    laptop.displayName = "Laptop";
    hosts.addRememberedDevice (laptop, "Studio")->setWanted (true);
    const AbsentFriend stage ("Stage");
    stage.waitForPorts();
    open();
    expect ("Stage|Unplugged|off red\n");
    support::click (
        getSwitch (*support::find<DirectHostProviderGUIEntry> (*page, [] (auto&) { return true; })));
    expect ("Stage|Pending|on red\n");
    const AbsentFriend keys ("Studio", "Keys");
    expect ("Stage|Pending|on red\nStudio:Keys|Unplugged|off red\n");
    plug (true, "From Stage");
    plug (false, "To Stage");
    expect ("Stage||on\nStudio:Keys|Unplugged|off red\n");
}

TEST_F (DirectPorts, haveRowsOfALeastWidth)
{
    DirectHostPanel content;
    DirectHostProviderGUIEntry row (content, {});
    for (const auto& [width, x] : { std::pair{ 300, 249 }, std::pair{ 120, 149 } })
    {
        row.setSize (width, row.getHeight());
        EXPECT_EQ (getSwitch (row).getX(), x);
    }
}

} // namespace Tr
