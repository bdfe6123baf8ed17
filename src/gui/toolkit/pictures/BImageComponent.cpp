#include "gui/toolkit/pictures/BImageComponent.h"

#include "gui/toolkit/pictures/BImages.h"

namespace Tarv
{

BImageComponent::BImageComponent()
{
    setImagePlacement (juce::RectanglePlacement::centred);
}

void BImageComponent::setImageName (const juce::String& name)
{
    imageName = name;
    setImage (BImages::get (name));
    if (getWidth() == 0 || getHeight() == 0)
        resizeToImage();
    repaint();
}

void BImageComponent::setExplicitSize (float width, float height)
{
    const bool both = width > 0 && height > 0;
    explicitWidth = both ? width : 0;
    explicitHeight = both ? height : 0;
    repaint();
}

juce::Rectangle<float> BImageComponent::pictureBounds() const
{
    return explicitWidth > 0 ? juce::Rectangle<float> (explicitWidth, explicitHeight)
                             : getImage().getBounds().toFloat();
}

void BImageComponent::resizeToImage()
{
    const auto size = pictureBounds();
    setSize (juce::roundToInt (size.getWidth()), juce::roundToInt (size.getHeight()));
}

void BImageComponent::paint (juce::Graphics& g)
{
    if (! getImage().isValid())
        return;

    const juce::Graphics::ScopedSaveState saved (g);
    g.setOpacity (1.0f);
    g.drawImage (getImage(), getImagePlacement().appliedTo (pictureBounds(), getLocalBounds().toFloat()));
}

void BImageComponent::lookAndFeelChanged()
{
    if (imageName.isNotEmpty())
        setImageName (imageName);
}

} // namespace Tarv
