#pragma once

#include "gui/pages/DeleteMark.h"
#include "gui/pages/ProjectList.h"
#include "gui/toolkit/panels/ComponentWithNewOrDeletedAnimations.h"
#include "gui/toolkit/panels/LayoutLine.h"
#include "gui/toolkit/widgets/MultilineLabel.h"
#include "gui/toolkit/widgets/TarvButton.h"

class KSPlayerPanel;

// The row of a project in the list, or of the running project, which is shown above the list.
class KSPlayerGUIEntry : public ComponentWithNewOrDeletedAnimations, private juce::Button::Listener
{
public:
    enum class Kind
    {
        listed,
        running
    };

    KSPlayerGUIEntry (KSPlayerPanel& page, const ProjectList::Project& shownProject, Kind rowKind);

    const ProjectList::Project& getProject() const { return project; }

    bool shows (const ProjectList::Project& other) const { return project.path == other.path; }

    void refresh (const ProjectList::Project& newProject);

    // Only projects that the user has added get a mark.
    void setEditMode (bool isEditing);

    bool isMarked() const { return ! isDeleted() && removeMark.isVisible() && removeMark.getToggleState(); }

    void clearMark() { removeMark.setToggleState (false, juce::dontSendNotification); }

private:
    void layoutContent() override;
    void buttonClicked (juce::Button* button) override;
    void rowDeleteFinished() override;
    void resetBackgroundColour() override;

    KSPlayerPanel& owner;
    ProjectList::Project project;
    const Kind kind;
    bool editMode = false;

    MultilineLabel name;
    TarvButton selectButton, restartButton{ "Restart" };
    DeleteMark removeMark{ "Remove" };
    LayoutLine line;
};
