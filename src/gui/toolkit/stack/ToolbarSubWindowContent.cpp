#include "gui/toolkit/stack/ToolbarSubWindowContent.h"

#include "gui/toolkit/stack/RootWindowController.h"

ToolbarSubWindowContent::ToolbarSubWindowContent (std::unique_ptr<juce::Component> pageContent,
                                                  const juce::String& title) :
    SubWindowContent (title.isEmpty() ? pageContent->getName() : title),
    content (pageContent.release()),
    contentPanel (dynamic_cast<SubWindowContentPanel*> (content))
{
    deleteChildrenOnDestruction = true;
    addChildComponent (content);
    content->addComponentListener (this);
    setInterceptsMouseClicks (false, true);
    if (contentPanel != nullptr)
    {
        contentPanel->ownerContent = this;
        contentPanel->attachedToSubWindow();
    }
}

ToolbarSubWindowContent::~ToolbarSubWindowContent()
{
    if (content != nullptr)
        content->removeComponentListener (this);
    content = nullptr;
    contentPanel = nullptr;
    if (topBar != nullptr)
        topBar->removeListener (this);
    topBar = nullptr;
    deleteChildren(); // while this object, which owns them, still exists
}

void ToolbarSubWindowContent::setContentInsets (juce::BorderSize<int> insets)
{
    contentInsets = insets;
    requestLayout();
}

void ToolbarSubWindowContent::setMaximumContentWidth (int width)
{
    maximumContentWidth = width;
    requestLayout();
}

TopBarPanel* ToolbarSubWindowContent::ensureTopBar()
{
    if (! topBarCreated)
    {
        topBarCreated = true;
        createTopBar();
    }
    return topBar;
}

void ToolbarSubWindowContent::createTopBar()
{
    topBar = adopt (std::make_unique<TopBarPanel> (getName(), this));
    topBar->showButton (TopBarPanel::backButton, "Back");
    topBar->showSeparatorLine();
    if (auto* controller = getRootWindowController())
        controller->topBarCreated (this, topBar);
    if (content != nullptr)
        content->setVisible (true);
}

void ToolbarSubWindowContent::rootWindowControllerChanged()
{
    if (topBar != nullptr)
        getRootWindowController()->topBarCreated (this, topBar);
}

void ToolbarSubWindowContent::layoutContent()
{
    int y = TopBarPanel::top;
    if (ensureTopBar() != nullptr)
    {
        topBar->setBounds (0, y, getWidth(), topBar->getHeight());
        y += topBar->getHeight();
    }
    if (content == nullptr)
        return;

    auto area = contentInsets.subtractedFrom (getLocalBounds().withTrimmedTop (y));
    if (maximumContentWidth > 0 && maximumContentWidth < area.getWidth())
        area = area.withSizeKeepingCentre (maximumContentWidth, area.getHeight());
    content->setBounds (area);
}

void ToolbarSubWindowContent::topBarHeightChanged (TopBarPanel*)
{
    updateLayout();
}

void ToolbarSubWindowContent::topBarButtonClicked (int index, juce::Button*)
{
    if (index == TopBarPanel::backButton && backClosesWindow)
        setVisible (false);
}

void ToolbarSubWindowContent::componentVisibilityChanged (juce::Component& component)
{
    if (component.isVisible())
        return;
    component.removeComponentListener (this);
    setVisible (false);
}

void ToolbarSubWindowContent::componentBeingDeleted (juce::Component& component)
{
    if (&component != content)
        return;
    content = nullptr;
    contentPanel = nullptr;
    closeWithout (component);
}

void ToolbarSubWindowContent::closeWithout (juce::Component& deletedPart)
{
    if (auto* parent = deletedPart.getParentComponent())
        parent->removeChildComponent (&deletedPart);
    setVisible (false);
}

void ToolbarSubWindowContent::subWindowShown()
{
    if (contentPanel != nullptr)
        contentPanel->subWindowShown();
}

void ToolbarSubWindowContent::subWindowSettled()
{
    if (content != nullptr && ! content->isVisible())
        setVisible (false);
    if (contentPanel != nullptr)
        contentPanel->subWindowSettled();
}
