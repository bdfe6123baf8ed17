/*
 * Fills, lays out and operates one project row, either in the list or as the running project above
 * it. The page passes in a project or the edit mode, and both are stored before a new layout is
 * asked for. The layout then decides which controls are visible, where they lie and how high the
 * row becomes. Clicks go to the KsMaster, and the end of a delete animation is passed on to the
 * page.
 */
#include "gui/pages/KSPlayerGUIEntry.h"

#include "engine/KsMaster.h"
#include "foundation/Paths.h"
#include "foundation/juce/JuceText.h"
#include "gui/pages/KSPlayerPanel.h"
#include "gui/pages/RowTexts.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"

#include <algorithm>

KSPlayerGUIEntry::KSPlayerGUIEntry (KSPlayerPanel& page, const ProjectList::Project& shownProject,
                                    Kind rowKind) :
    owner (page),
    kind (rowKind),
    editMode (page.isEditing()),
    selectButton (rowKind == Kind::running ? "Close" : "Select")
{
    widthDrivenLayout = true;
    addAndMakeVisible (name);
    addAndMakeVisible (line);
    for (auto* button : { &selectButton, &restartButton })
    {
        button->setSize (button->getBestWidthForHeight (30), 26);
        button->addListener (this);
        addChildComponent (button);
    }
    removeMark.setSize (removeMark.getWidth(), 26);
    addChildComponent (removeMark);
    if (kind == Kind::running)
    {
        name.setFont (name.getFont().boldened());
        name.setTextColour (juce::Colours::white);
    }
    line.setMargins (kind == Kind::running ? juce::BorderSize<int> (5, 10, 4, 10)
                                           : juce::BorderSize<int> (5, 0, 4, 3));
    resetBackgroundColour();
    setSize (0, kind == Kind::running ? 50 : 40);
    refresh (shownProject);
}

void KSPlayerGUIEntry::refresh (const ProjectList::Project& newProject)
{
    project = newProject;
    name.setText (Tarv::toJuce (Tarv::fileBaseName (project.path)), false);
    updateLayout();
}

void KSPlayerGUIEntry::setEditMode (bool isEditing)
{
    // Hides or shows the mark, but leaves its toggle state alone. The page clears the marks itself
    // when the user cancels.
    editMode = isEditing;
    updateLayout();
}

void KSPlayerGUIEntry::resetBackgroundColour()
{
    if (kind == Kind::running)
        setColour (TarvLookAndFeel::backgroundColourId, juce::Colour (0xff808080));
    else
        ComponentWithNewOrDeletedAnimations::resetBackgroundColour();
}

void KSPlayerGUIEntry::rowDeleteFinished()
{
    owner.requestLayout();
}

void KSPlayerGUIEntry::layoutContent()
{
    if (getWidth() <= 0)
        return;
    const bool isRunning = kind == Kind::running;
    // A row narrower than 200 is laid out as if it were 200 wide, so that the buttons don't use up
    // the space of the name.
    const int width = std::max (getWidth(), 200);
    selectButton.setVisible (! editMode);
    restartButton.setVisible (isRunning && ! editMode);
    removeMark.setVisible (! isRunning && project.isStored && editMode);

    // Places the visible controls from right to left. In a listed row of width 300, a button 60
    // wide goes to x = 237, and the name gets the 233 pixels left of the gap.
    int right = width - (isRunning ? 10 : 3);
    for (auto* button : std::initializer_list<juce::Component*>{ &removeMark, &selectButton, &restartButton })
        if (button->isVisible())
        {
            right -= button->getWidth();
            button->setTopLeftPosition (right, isRunning ? 7 : 2);
            right -= 4;
        }
    const int left = isRunning ? 10 : 0, top = isRunning ? 5 : 0;
    const int height = heightAtWidth (name, right - left);
    name.setBounds (left, top, right - left, height);
    // A name 30 high gives a height of 50 in the running row (5 + 30 + 5 + 10) and 40 in a listed
    // one, the same as the initial sizes.
    line.setBounds (0, top + height + top, width, 10);
    setSize (getWidth(), line.getBottom());
}

void KSPlayerGUIEntry::buttonClicked (juce::Button* button)
{
    auto* master = Tr::KsMaster::getExisting();
    if (master == nullptr)
        return;
    if (button == &restartButton)
        master->restartProject();
    else if (kind == Kind::running)
        master->closeProject();
    else
        master->loadProject (project.path);
}
