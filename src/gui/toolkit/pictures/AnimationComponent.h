#pragma once

#include "gui/toolkit/pictures/AnimationImage.h"

#include <atomic>

// Repeats an animation while it is visible.
class AnimationComponent : public AnimationImage,
                           public juce::Component,
                           private juce::Timer,
                           private juce::AsyncUpdater
{
public:
    AnimationComponent() = default;
    ~AnimationComponent() override;

    // Continues the animation from this frame. Thread-safe.
    void setFrame (int index);

    int getFrame() const { return currentFrame; }

    void paint (juce::Graphics& g) override;
    void visibilityChanged() override;
    void lookAndFeelChanged() override;

private:
    void timerCallback() override;
    void handleAsyncUpdate() override;

    std::atomic<int> currentFrame{ 0 };
};
