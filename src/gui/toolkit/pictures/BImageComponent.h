#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

namespace Tarv
{

// Shows one of the program's bitmaps in the active look.
class BImageComponent : public juce::ImageComponent
{
public:
    BImageComponent();

    // If the component has no size yet, it takes the picture's size.
    void setImageName (const juce::String& name);

    // Draws the picture with this size instead of its number of pixels. 0 x 0 resets that.
    void setExplicitSize (float width, float height);

    void resizeToImage();

    void paint (juce::Graphics& g) override;
    void lookAndFeelChanged() override;

private:
    juce::Rectangle<float> pictureBounds() const;

    juce::String imageName;
    float explicitWidth = 0, explicitHeight = 0; // both or none are set
};

} // namespace Tarv
