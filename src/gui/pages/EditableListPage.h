#pragma once

#include "gui/pages/AlertsGUI.h"
#include "gui/pages/DeleteMark.h"
#include "gui/toolkit/panels/ComponentWithNewOrDeletedAnimations.h"
#include "gui/toolkit/panels/DelayedRebuild.h"
#include "gui/toolkit/panels/LayoutLine.h"
#include "gui/toolkit/panels/TarvVerticalScrollbox.h"
#include "gui/toolkit/stack/SubWindowContent.h"
#include "gui/toolkit/widgets/TarvButton.h"
#include "gui/toolkit/widgets/TarvLabel.h"

#include <functional>
#include <memory>

class EditableListPage;

// A row of an EditableListPage.
class EditableRow : public ComponentWithNewOrDeletedAnimations
{
public:
    explicit EditableRow (EditableListPage& page);

    void setEditMode (bool isEditing);

    // Returns false if the row fades away already, because its port or route no longer exists.
    bool isMarked() const { return ! isDeleted() && deleteMark.isVisible() && deleteMark.getToggleState(); }

    void clearMark() { deleteMark.setToggleState (false, juce::dontSendNotification); }

    virtual bool canBeDeleted() const { return true; }

protected:
    void rowDeleteFinished() override;

    EditableListPage& owner;
    DeleteMark deleteMark{ "Delete" };
    bool editMode = false;
};

// Base of pages with a list in which the user can add and delete rows. "Edit" shows a mark in each row.
// "Done" deletes the marked rows, "Cancel" and Escape clear the marks.
class EditableListPage : public SubWindowContent, private juce::Button::Listener
{
public:
    bool isEditing() const { return editMode; }

    void subWindowSettled() override;
    bool keyPressed (const juce::KeyPress& key) override;

protected:
    explicit EditableListPage (const juce::String& title);
    ~EditableListPage() override;

    virtual void rebuildList() = 0;
    virtual void forEachRow (const std::function<void (EditableRow&)>& function) = 0;
    virtual int placeRows (int width) = 0; // returns the height of all rows
    virtual juce::String getEmptyText() const = 0;
    virtual void addClicked() = 0;
    virtual void deleteMarked() = 0; // must also end the edit mode

    void setEditMode (bool on);

    // Does nothing while another page is on top.
    void openSubPage (std::unique_ptr<SubWindowContent> page);
    void closeSubPage();

    juce::Component& getRowParent() { return *scrollBox.getViewedComponent(); }

    bool refreshing = true; // true until the list is filled for the first time
    DelayedRebuild changes{ [this] { rebuildList(); }, 100, DelayedRebuild::Delay::startsAnew };

private:
    void cancelEdit();
    void layoutContent() override;
    void childBoundsChanged (juce::Component* child) override;
    void placeHeader();
    void buttonClicked (juce::Button* button) override;

    std::unique_ptr<TarvLabel> titleLabel;
    TarvButton backButton{ "Back" }, addButton{ "+" }, editButton{ "Edit" }, doneButton{ "Done" },
        cancelButton{ "Cancel" };
    AlertsGUI alerts;
    LayoutLine headerLine;
    TarvVerticalScrollbox scrollBox{ std::make_unique<juce::Component>() };
    juce::Label emptyLabel;
    SafePointer<SubWindowContent> subPage;
    bool editMode = false;
};
