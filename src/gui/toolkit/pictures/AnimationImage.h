#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// The frames of an animation, which are beside or below each other in one picture.
class AnimationImage
{
public:
    virtual ~AnimationImage() = default;

    // If the picture doesn't exist, there are no frames. `measure` sets the size of a frame from the
    // picture's size.
    void loadStrip (const juce::String& name, int count, bool isHorizontal, bool measure);

    // Loads the picture again after a change of the look. The size of the frames doesn't change.
    void reloadStrip();

    // Draws at the origin. Does nothing if the frame doesn't exist.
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
