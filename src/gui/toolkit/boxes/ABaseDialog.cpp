/*
 * Runs a dialog window whose content is created when it is first needed and is kept or deleted on
 * hiding. open() and setVisible (true) both pass through prepare(), and the close button or a
 * content that hides itself ends in setVisible (false). Calls from other threads are stored as a
 * request and carried out on the message thread. Moves and size changes can store the bounds.
 */
#include "gui/toolkit/boxes/ABaseDialog.h"

#include "gui/toolkit/look/DesktopWindows.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"
#include "gui/toolkit/look/WindowBounds.h"

static juce::Colour windowBackground()
{
    // The base class needs the colour before the constructor's body runs, so the look is installed
    // here.
    TarvLookAndFeel::ensureInstalled();
    return TarvLookAndFeel::getWindowBackground();
}

ABaseDialog::ABaseDialog (const juce::String& title) :
    juce::DialogWindow (title, windowBackground(), true, false)
{
    setUsingNativeTitleBar (true);
}

ABaseDialog::~ABaseDialog()
{
    // A stored request must not run on a dialog that is being destroyed.
    cancelPendingUpdate();
    place.disappeared();
    // The base class deletes the content later. By then this object can no longer receive its
    // callbacks.
    if (auto* content = getContentComponent())
        content->removeComponentListener (this);
}

void ABaseDialog::open()
{
    prepare();
    getContentComponent()->setVisible (true);
    aboutToOpen();
    setVisible (true);
    toFront (true);
    // If open() is called again while the dialog is modal, it only comes to the front and no
    // second loop starts.
    if (modal && ! isCurrentlyModal())
        runModalLoop();
}

void ABaseDialog::prepare()
{
    if (! prepared)
        initialiseWindow();

    // Content that was deleted on hiding is created again here. Size and position are set only the
    // first time, so a reopened dialog keeps its bounds.
    if (getContentComponent() == nullptr)
    {
        auto content = getDialogContent();
        content->addComponentListener (this);
        // The window takes over the content. With false, it doesn't follow later size changes of
        // the content.
        setContentOwned (content.release(), false);
    }

    if (! prepared)
    {
        setContentComponentSize (getDefaultContentWidth(), getDefaultContentHeight());
        positionWindow();
        prepared = true;
    }
}

void ABaseDialog::setVisible (bool shouldBeVisible)
{
    if (! juce::MessageManager::existsAndIsCurrentThread())
    {
        // A later request replaces an earlier one that still waits: after show and then hide, only
        // the hide is carried out.
        request = shouldBeVisible ? show : hide;
        triggerAsyncUpdate();
        return;
    }

    if (shouldBeVisible)
        prepare();
    // Nothing happens if the state is right already, so repeated calls don't run the steps below
    // twice.
    if (shouldBeVisible == isVisible())
        return;

    if (shouldBeVisible)
    {
        getContentComponent()->setVisible (true);
        addToDesktop();
        DialogWindow::setVisible (true);
        place.appeared();
    }
    else
    {
        place.disappeared();
        // The window must be hidden before its content. componentVisibilityChanged() then finds it
        // invisible and doesn't start another hide.
        DialogWindow::setVisible (false);
        removeFromDesktop();
        hideContent();
    }
}

void ABaseDialog::hideContent()
{
    auto* content = getContentComponent();
    if (content == nullptr)
        return;
    if (! deleteContentWhenHidden)
        return content->setVisible (false);

    // Called while the content still exists, so a derived class can still read from it.
    contentAboutToBeDeleted();
    content->removeComponentListener (this);
    clearContentComponent();
}

void ABaseDialog::handleAsyncUpdate()
{
    // exchange() takes the request and resets it in one step, so it is carried out once.
    if (const auto wanted = request.exchange (none); wanted != none)
        setVisible (wanted == show);
}

void ABaseDialog::componentVisibilityChanged (juce::Component& content)
{
    // Lets the content close the dialog by hiding itself.
    if (isVisible() && ! content.isVisible())
        setVisible (false);
}

void ABaseDialog::closeButtonPressed()
{
    setVisible (false);
}

void ABaseDialog::positionWindow()
{
    // With a section for bounds, the stored ones are restored. Otherwise the dialog is centred
    // over its owner or, if that isn't possible, by its own size.
    if (! boundsSection.isEmpty())
        restoreWindowBounds (*this, owner, isResizable(), boundsSection, boundsKeyPrefix);
    else if (! centreOverComponent (*this, owner))
        centreWithSize (getWidth(), getHeight());
}

void ABaseDialog::storeBounds()
{
    if (! boundsSection.isEmpty())
        storeWindowBounds (*this, isResizable(), boundsSection, boundsKeyPrefix);
}

void ABaseDialog::resized()
{
    DialogWindow::resized();
    if (place.changed())
        storeBounds();
}

void ABaseDialog::moved()
{
    DialogWindow::moved();
    if (place.changed())
        storeBounds();
}

int ABaseDialog::getDesktopWindowStyleFlags() const
{
    return withSizableFrame (*this, DialogWindow::getDesktopWindowStyleFlags());
}
