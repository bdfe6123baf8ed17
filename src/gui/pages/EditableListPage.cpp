#include "gui/pages/EditableListPage.h"

#include "gui/toolkit/look/Fading.h"
#include "gui/toolkit/stack/RootWindowController.h"
#include "gui/toolkit/stack/TopBarPanel.h"
#include "gui/toolkit/widgets/TitleLabel.h"

#include <algorithm>

EditableRow::EditableRow (EditableListPage& page) : owner (page), editMode (page.isEditing())
{
    widthDrivenLayout = true;
    addChildComponent (deleteMark);
    setSize (0, 40);
}

void EditableRow::setEditMode (bool isEditing)
{
    editMode = isEditing;
    updateLayout();
}

void EditableRow::rowDeleteFinished()
{
    owner.requestLayout();
}

//==============================================================================
EditableListPage::EditableListPage (const juce::String& title) :
    SubWindowContent (title),
    titleLabel (createTitleLabel (title))
{
    setWantsKeyboardFocus (true); // to receive Escape
    addButton.setStyle ({ .drawOutline = true, .noFill = true, .outlineThickness = 1.5f, .ellipse = true });
    addAndMakeVisible (*titleLabel);
    addAndMakeVisible (alerts);
    addAndMakeVisible (headerLine);
    addAndMakeVisible (scrollBox);
    for (auto* button : { &backButton, &addButton, &editButton, &doneButton, &cancelButton })
    {
        button->addListener (this);
        addChildComponent (button);
    }
    emptyLabel.setJustificationType (juce::Justification::centredTop);
    emptyLabel.setMinimumHorizontalScale (1);
    getRowParent().addChildComponent (emptyLabel);
}

EditableListPage::~EditableListPage() = default;

void EditableListPage::subWindowSettled()
{
    changes.requestNow();
}

//==============================================================================
void EditableListPage::setEditMode (bool on)
{
    if (editMode == on)
        return;
    editMode = on;
    forEachRow ([on] (EditableRow& row) { row.setEditMode (on); });
    updateLayout();
    if (on)
        grabKeyboardFocus(); // because the button with the focus fades away
}

void EditableListPage::cancelEdit()
{
    setEditMode (false);
    forEachRow ([] (EditableRow& row) { row.clearMark(); });
}

bool EditableListPage::keyPressed (const juce::KeyPress& key)
{
    if (! editMode || key != juce::KeyPress::escapeKey)
        return false;
    cancelEdit();
    return true;
}

void EditableListPage::buttonClicked (juce::Button* button)
{
    if (button == &backButton)
        setVisible (false);
    else if (button == &editButton)
        setEditMode (true);
    else if (button == &doneButton)
        deleteMarked();
    else if (button == &cancelButton)
        cancelEdit();
    else if (button == &addButton)
        addClicked();
}

void EditableListPage::openSubPage (std::unique_ptr<SubWindowContent> page)
{
    auto* controller = getRootWindowController();
    if (controller == nullptr || controller->getTopSubWindow() != this)
        return;
    subPage = page.get();
    controller->pushSubWindow (page.release());
}

void EditableListPage::closeSubPage()
{
    if (subPage != nullptr && getRootWindowController() != nullptr)
        getRootWindowController()->removeSubWindow (subPage);
}

//==============================================================================
void EditableListPage::placeHeader()
{
    auto& left = editMode ? cancelButton : backButton;
    auto& right = editMode ? doneButton : editButton;
    constexpr int height = TopBarPanel::buttonHeight, y = TopBarPanel::top + TopBarPanel::topMargin;
    left.setBounds (TopBarPanel::sideMargin, y, left.getBestWidthForHeight (height), height);
    right.setSize (right.getBestWidthForHeight (height), height);
    right.setTopRightPosition (getWidth() - TopBarPanel::sideMargin, y);
    addButton.setBounds (right.getX() - TopBarPanel::gapBetweenButtons - height, y, height, height);
    alerts.setBounds (0, TopBarPanel::barHeight, getWidth(), alerts.getHeight());
    headerLine.setBounds (0, alerts.getBottom(), getWidth(), 1);

    const int rightEdge = editMode ? right.getX() : addButton.getX();
    const auto title =
        centreTitle (getWidth(), getLabelTextWidth (*titleLabel), left.getRight(), getWidth() - rightEdge);
    titleLabel->setBounds (title.getStart(), TopBarPanel::top, title.getLength(), TopBarPanel::barHeight);

    for (auto* button : { &backButton, &addButton, &editButton })
        setVisibleAnimated (*button, ! editMode, 200);
    for (auto* button : { &doneButton, &cancelButton })
        setVisibleAnimated (*button, editMode, 200);
}

// Alerts may have changed the height of the header.
void EditableListPage::childBoundsChanged (juce::Component* child)
{
    if (child == &alerts && headerLine.getY() != alerts.getBottom())
        requestLayout();
}

void EditableListPage::layoutContent()
{
    if (getWidth() <= 0 || getHeight() <= 0)
        return;
    placeHeader();
    scrollBox.setBounds (getLocalBounds()
                             .withTrimmedTop (headerLine.getBottom() + 3)
                             .withTrimmedLeft (TopBarPanel::sideMargin));

    const int width = getRowParent().getWidth();
    const int height = placeRows (width);
    emptyLabel.setVisible (height == 0);
    emptyLabel.setText (getEmptyText(), juce::dontSendNotification);
    emptyLabel.setBounds (0, 10, width, 60);
    getRowParent().setSize (width, std::max (height, emptyLabel.isVisible() ? emptyLabel.getBottom() : 0));

    bool canEdit = false;
    forEachRow ([&] (const EditableRow& row) { canEdit |= row.canBeDeleted(); });
    editButton.setEnabled (canEdit);
    if (refreshing)
        changes.requestNow();
}
