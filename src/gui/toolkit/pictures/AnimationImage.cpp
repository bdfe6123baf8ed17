#include "gui/toolkit/pictures/AnimationImage.h"

#include "gui/toolkit/pictures/BImages.h"
#include "gui/toolkit/pictures/ImageScale.h"

void AnimationImage::loadStrip (const juce::String& newName, int count, bool isHorizontal, bool measure)
{
    name = newName;
    horizontal = isHorizontal;
    wantedCount = count;
    strip = count > 0 ? Tarv::BImages::get (name) : juce::Image();
    frameCount = strip.isValid() ? count : 0;
    if (! measure || frameCount == 0)
        return;

    const auto size = getLogicalBounds (strip);
    frameWidth = static_cast<int> (size.getWidth()) / (horizontal ? frameCount : 1);
    frameHeight = static_cast<int> (size.getHeight()) / (horizontal ? 1 : frameCount);
}

void AnimationImage::reloadStrip()
{
    loadStrip (name, wantedCount, horizontal, false);
}

void AnimationImage::drawFrame (juce::Graphics& g, int index) const
{
    if (index < 0 || index >= frameCount)
        return;

    const auto scale = getImageScale (strip);
    const auto width = static_cast<int> (frameWidth * scale), height = static_cast<int> (frameHeight * scale);
    g.drawImage (strip, 0, 0, frameWidth, frameHeight, horizontal ? index * width : 0,
                 horizontal ? 0 : index * height, width, height);
}
