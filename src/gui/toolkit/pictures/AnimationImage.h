#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// The frames of an animation, side by side or one above the other in one of the program's pictures.
class AnimationImage
{
public:
    virtual ~AnimationImage() = default;

    // No frames when there is no such picture. `measure` takes the size of a frame from it.
    void loadStrip (const juce::String& name, int count, bool isHorizontal, bool measure);

    // Loads the strip again, for another look, and keeps the size of its frames.
    void reloadStrip();

    // At the origin. Nothing for a frame that isn't there.
    void drawFrame (juce::Graphics& g, int index) const;

    int getFrameCount() const { return frameCount; }

    int getFrameWidth() const { return frameWidth; }

    int getFrameHeight() const { return frameHeight; }

private:
    juce::String name;
    juce::Image strip;
    bool horizontal = true;
    int frameCount = 0, wantedCount = 0;
    int frameWidth = 0, frameHeight = 0;
};
