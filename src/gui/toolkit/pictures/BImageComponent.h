#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

namespace Tarv
{

// Shows one of the program's bitmaps, in the look that is active.
class BImageComponent : public juce::ImageComponent
{
public:
    BImageComponent();

    // Takes the picture's size unless the component has one.
    void setImageName (const juce::String& name);

    // Draws the picture this large instead of at its number of pixels; 0 x 0 takes that back.
    void setExplicitSize (float width, float height);

    void resizeToImage();

    void paint (juce::Graphics& g) override;
    void lookAndFeelChanged() override;

private:
    juce::Rectangle<float> pictureBounds() const;

    juce::String imageName;
    float explicitWidth = 0, explicitHeight = 0; // Both or none.
};

} // namespace Tarv
