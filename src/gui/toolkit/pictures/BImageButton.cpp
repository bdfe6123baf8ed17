#include "gui/toolkit/pictures/BImageButton.h"

#include "gui/toolkit/pictures/BDrawables.h"
#include "gui/toolkit/pictures/BImages.h"
#include "gui/toolkit/pictures/ImageScale.h"

BImageButton::BImageButton (const juce::String& caption) : TarvButtonBase (caption) {}

bool BImageButton::setImages (const juce::String& name, float overTint, float downTint, bool resize)
{
    imageName = name;
    std::shared_ptr<juce::Drawable> newDrawable;
    juce::Image newImage;
    if (name.endsWithIgnoreCase (".svg"))
        newDrawable = Tarv::BDrawables::get (name);
    else
        newImage = Tarv::BImages::get (name);
    if (newDrawable == nullptr && ! newImage.isValid())
        return false;

    drawable = newDrawable;
    image = newImage;
    tints[over] = juce::jlimit (0.0f, 1.0f, overTint);
    tints[pressed] = juce::jlimit (0.0f, 1.0f, downTint);
    if (resize)
    {
        imageWidth = static_cast<int> (pictureBounds().getWidth());
        imageHeight = static_cast<int> (pictureBounds().getHeight());
        resizeToImage();
    }
    enablementChanged();
    return true;
}

juce::Rectangle<float> BImageButton::pictureBounds() const
{
    return drawable != nullptr ? drawable->getDrawableBounds() : getLogicalBounds (image);
}

void BImageButton::setImageHeight (int height)
{
    if (! hasPicture())
        return;
    const auto size = pictureBounds();
    imageHeight = height;
    imageWidth = juce::roundToInt (size.getWidth() / size.getHeight() * static_cast<float> (height));
    resizeToImage();
    repaint();
}

void BImageButton::setInsets (juce::BorderSize<int> newInsets)
{
    insets = newInsets;
    repaint();
}

void BImageButton::resizeToImage()
{
    setSize (insets.getLeftAndRight() + imageWidth, insets.getTopAndBottom() + imageHeight);
}

juce::Rectangle<int> BImageButton::getImageArea() const
{
    return insets.subtractedFrom (getLocalBounds());
}

BImageButton::State BImageButton::stateToShow (bool highlighted, bool down) const
{
    if (! isEnabled())
        return normal;
    return down || getToggleState() ? pressed : highlighted ? over : normal;
}

void BImageButton::paintButton (juce::Graphics& g, bool highlighted, bool down)
{
    if (! hasPicture())
        return;

    const auto state = stateToShow (highlighted, down);
    const auto alpha = isEnabled() ? 1.0f : 0.3f;
    const auto area = getImageArea();
    const juce::Graphics::ScopedSaveState saved (g);
    if (drawable != nullptr)
    {
        constexpr float opacities[] = { 1.0f, 0.5f, 0.8f };
        drawable->drawWithin (g, area.toFloat(), juce::RectanglePlacement::centred, opacities[state] * alpha);
        return;
    }

    // Draws the bitmap at its own size, so that it stays sharp. Then draws its shape in black to make it
    // darker.
    const auto size = getLogicalBounds (image).toNearestInt();
    const auto target = size.withCentre (area.getCentre()).toFloat();
    g.setOpacity (alpha);
    g.drawImage (image, target);
    if (tints[state] > 0)
    {
        g.setColour (juce::Colours::black.withAlpha (tints[state]));
        g.drawImage (image, target, juce::RectanglePlacement::stretchToFit, true);
    }
}

void BImageButton::lookAndFeelChanged()
{
    if (imageName.isNotEmpty())
        setImages (imageName, 0.2f, 0.8f, false);
}

void BImageButton::enablementChanged()
{
    TarvButtonBase::enablementChanged();
    showPointingHand (*this, isEnabled() && hasPicture());
    repaint();
}
