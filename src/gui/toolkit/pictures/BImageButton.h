#pragma once

#include "gui/toolkit/widgets/TarvButtonBase.h"

#include <memory>

// A button that shows one of the program's pictures. The picture becomes fainter or darker under the mouse
// and while it is pressed. It is faint while the button is disabled.
class BImageButton : public TarvButtonBase
{
public:
    explicit BImageButton (const juce::String& caption);

    // The tints, from 0 to 1, say how much darker a bitmap becomes under the mouse and while pressed.
    // `resize` gives the button the picture's own size. Returns false if there is no such picture. The button
    // then keeps its old one.
    bool setImages (const juce::String& name, float overTint = 0.2f, float downTint = 0.8f,
                    bool resize = true);

    // Draws the picture with this height, and adapts the size of the button.
    void setImageHeight (int height);

    // Sets the margins around the picture. The size of the button doesn't change.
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
    juce::Image image;   // a bitmap in place of `drawable`. Not used yet.
    float tints[3] = {}; // by State
    int imageWidth = 0, imageHeight = 0;
    juce::BorderSize<int> insets;
};
