#include "gui/toolkit/window/BContentBase.h"

#include "gui/toolkit/look/TarvLookAndFeel.h"
#include "gui/toolkit/widgets/KeyboardOrder.h"

BContentBase::BContentBase()
{
    TarvLookAndFeel::ensureInstalled();
    setWantsKeyboardFocus (true); // it has the keyboard focus while no other component has it
}

BContentBase::~BContentBase()
{
    deleteChildren();
}

void BContentBase::requestRefresh()
{
    refreshPending = true;
    triggerAsyncUpdate();
}

void BContentBase::handleAsyncUpdate()
{
    DefaultWindowContent::handleAsyncUpdate();
    if (refreshPending.exchange (false))
        refreshProjectControls();
}

std::unique_ptr<juce::ComponentTraverser> BContentBase::createKeyboardFocusTraverser()
{
    return std::make_unique<KeyboardOrder>();
}

void BContentBase::paint (juce::Graphics& g)
{
    g.fillAll (TarvLookAndFeel::getWindowBackground());
}

void BContentBase::mouseDown (const juce::MouseEvent& event)
{
    if (event.mods.isLeftButtonDown() && event.eventComponent == this)
        windowAtMouseDown = getTopLevelComponent()->getPosition();
}

void BContentBase::mouseDrag (const juce::MouseEvent& event)
{
    // Uses positions on the screen, because the window moves under the mouse.
    if (windowAtMouseDown)
        getTopLevelComponent()->setTopLeftPosition (*windowAtMouseDown + event.getScreenPosition()
                                                    - event.getMouseDownScreenPosition());
}

void BContentBase::mouseUp (const juce::MouseEvent& event)
{
    mouseDrag (event);
    if (event.mods.isLeftButtonDown())
        windowAtMouseDown.reset();
}
