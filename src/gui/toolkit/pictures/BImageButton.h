#pragma once

#include "gui/toolkit/widgets/TarvButtonBase.h"

#include <memory>

// A button that is one of the program's pictures: fainter or darker under the mouse and while it is pressed,
// and faint while it is disabled.
class BImageButton : public TarvButtonBase
{
public:
    explicit BImageButton (const juce::String& caption);

    // The tints, 0 to 1, say how much darker a bitmap becomes under the mouse and while pressed. `resize`
    // gives the button the picture's own size. False when there is no such picture; the button keeps what it
    // showed.
    bool setImages (const juce::String& name, float overTint = 0.2f, float downTint = 0.8f,
                    bool resize = true);

    // Shows the picture this high and gives the button its size.
    void setImageHeight (int height);

    // Free space around the picture. The button keeps its size.
    void setInsets (juce::BorderSize<int> newInsets);

    void paintButton (juce::Graphics& g, bool highlighted, bool down) override;
    void lookAndFeelChanged() override;
    void enablementChanged() override;

protected:
    virtual juce::Rectangle<int> getImageArea() const;

private:
    enum State
    {
        normal,
        over,
        pressed
    };

    bool hasPicture() const { return drawable != nullptr || image.isValid(); }

    juce::Rectangle<float> pictureBounds() const;
    State stateToShow (bool highlighted, bool down) const;
    void resizeToImage();

    juce::String imageName;
    std::shared_ptr<juce::Drawable> drawable;
    juce::Image image;   // in its place, from a bitmap. Nothing calls this yet.
    float tints[3] = {}; // by State
    int imageWidth = 0, imageHeight = 0;
    juce::BorderSize<int> insets;
};
