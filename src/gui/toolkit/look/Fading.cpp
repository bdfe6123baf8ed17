#include "gui/toolkit/look/Fading.h"

void setVisibleAnimated (juce::Component& component, bool visible, int milliseconds)
{
    if (component.getParentComponent() == nullptr)
    {
        component.setVisible (visible);
        return;
    }

    auto& animator = juce::Desktop::getInstance().getAnimator();
    // While a component fades out, it is hidden already, and JUCE fades a picture of it.
    const bool isFullyShown =
        component.isVisible() && component.getAlpha() == 1.0f && ! animator.isAnimating (&component);
    const bool isSeen = component.isVisible() && component.getAlpha() > 0;
    if (visible ? ! isFullyShown : isSeen)
        animator.animateComponent (&component, component.getBounds(), visible ? 1.0f : 0.0f, milliseconds,
                                   ! visible, 1.0, 1.0);
}
