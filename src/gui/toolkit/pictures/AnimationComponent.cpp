#include "gui/toolkit/pictures/AnimationComponent.h"

AnimationComponent::~AnimationComponent()
{
    cancelPendingUpdate();
    stopTimer();
}

void AnimationComponent::setFrame (int index)
{
    currentFrame = juce::jlimit (0, std::max (0, getFrameCount() - 1), index);
    if (juce::MessageManager::existsAndIsCurrentThread())
        repaint();
    else
        triggerAsyncUpdate();
}

void AnimationComponent::paint (juce::Graphics& g)
{
    drawFrame (g, currentFrame);
}

void AnimationComponent::visibilityChanged()
{
    constexpr int frameInterval = 30;
    if (! isVisible())
        stopTimer();
    else if (getFrameCount() > 1)
        startTimer (frameInterval);
}

void AnimationComponent::lookAndFeelChanged()
{
    reloadStrip();
    repaint();
}

void AnimationComponent::timerCallback()
{
    setFrame (currentFrame + 1 < getFrameCount() ? currentFrame + 1 : 0);
}

void AnimationComponent::handleAsyncUpdate()
{
    repaint();
}
