#include "gui/toolkit/rows/SectionsPanel.h"

#include "gui/toolkit/widgets/Clicks.h"

#include <algorithm>

// Covers the title that JUCE draws for a section, and receives its clicks.
class SectionsPanel::Title : public juce::Component, private juce::ComponentListener
{
public:
    Title (SectionsPanel& panel, juce::Component& titledSection) :
        section (&titledSection),
        clicks (*this, [&panel, this] { panel.toggleSection (*section); })
    {
        setTitle (section->getName());
        section->addAndMakeVisible (this);
        section->addComponentListener (this);
        componentMovedOrResized (*section, false, true);
    }

    ~Title() override
    {
        if (section != nullptr)
            section->removeComponentListener (this);
    }

    bool belongsTo (const juce::Component* other) const { return section == other; }

    void paintOverChildren (juce::Graphics& g) override { clicks.paintRing (g); }

private:
    void componentMovedOrResized (juce::Component&, bool, bool) override
    {
        setBounds (0, 0, section->getWidth(),
                   getLookAndFeel().getPropertyPanelSectionHeaderHeight (section->getName()));
    }

    const SafePointer<juce::Component> section;
    Clicks clicks;
};

SectionsPanel::SectionsPanel()
{
    auto& view = getViewport();
    // Its space stays reserved, so that rows keep their width.
    view.getVerticalScrollBar().setAutoHide (false);
    view.setFocusContainerType (FocusContainerType::none); // so that Tab can leave the panel
    view.getViewedComponent()->addComponentListener (this);
}

SectionsPanel::~SectionsPanel()
{
    getViewport().getViewedComponent()->removeComponentListener (this);
}

void SectionsPanel::componentChildrenChanged (juce::Component& sections)
{
    std::erase_if (titles, [] (const auto& title) { return title->belongsTo (nullptr); });
    for (auto* section : sections.getChildren())
        if (section->getName().isNotEmpty()
            && std::none_of (titles.begin(), titles.end(),
                             [&] (const auto& title) { return title->belongsTo (section); }))
            titles.push_back (std::make_unique<Title> (*this, *section));
}

// JUCE identifies a section by its index among the sections with a title.
void SectionsPanel::toggleSection (const juce::Component& section)
{
    Clicks::userMoves();
    const int index = getSectionNames().indexOf (section.getName());
    setSectionOpen (index, ! isSectionOpen (index));
}
