#include "gui/toolkit/pictures/BDrawableComponent.h"

#include "gui/toolkit/pictures/BDrawables.h"

namespace Tarv
{

BDrawableComponent::BDrawableComponent (const juce::String& name) : juce::Component (name) {}

std::unique_ptr<BDrawableComponent> BDrawableComponent::create (const juce::String& imageName, float height)
{
    auto component = std::make_unique<BDrawableComponent>();
    component->setImageName (imageName);
    if (component->drawable == nullptr)
        return nullptr;

    if (height > 0)
    {
        component->setHeightKeepingAspect (height);
        component->resizeToDrawable();
    }
    return component;
}

std::unique_ptr<BDrawableComponent> BDrawableComponent::clone() const
{
    auto copy = std::make_unique<BDrawableComponent> (getName());
    copy->imageName = imageName;
    copy->drawable = drawable;
    copy->placement = placement;
    copy->insets = insets;
    copy->opacity = opacity;
    copy->explicitWidth = explicitWidth;
    copy->explicitHeight = explicitHeight;
    return copy;
}

void BDrawableComponent::setImageName (const juce::String& newName)
{
    setDrawable (BDrawables::get (newName));
    imageName = newName;
}

void BDrawableComponent::setDrawable (const std::shared_ptr<juce::Drawable>& newDrawable)
{
    if (drawable == newDrawable)
        return;

    drawable = newDrawable;
    if (getWidth() == 0 || getHeight() == 0)
        resizeToDrawable();
    repaint();
}

void BDrawableComponent::setHeightKeepingAspect (float height)
{
    const auto size = drawable != nullptr ? drawable->getDrawableBounds() : juce::Rectangle<float>();
    const bool known = height > 0 && ! size.isEmpty();
    explicitWidth = known ? size.getWidth() / size.getHeight() * height : 0;
    explicitHeight = known ? height : 0;
    repaint();
}

void BDrawableComponent::setInsets (juce::BorderSize<float> newInsets)
{
    insets = newInsets;
    repaint();
}

void BDrawableComponent::setPlacement (juce::RectanglePlacement newPlacement)
{
    placement = newPlacement;
    repaint();
}

void BDrawableComponent::setOpacity (float newOpacity)
{
    opacity = newOpacity;
    repaint();
}

juce::Rectangle<float> BDrawableComponent::pictureBounds() const
{
    return explicitWidth > 0 ? juce::Rectangle<float> (explicitWidth, explicitHeight)
                             : drawable->getDrawableBounds();
}

void BDrawableComponent::resizeToDrawable()
{
    if (drawable == nullptr)
        return;
    const auto size = insets.addedTo (pictureBounds());
    setSize (juce::roundToInt (size.getWidth()), juce::roundToInt (size.getHeight()));
}

void BDrawableComponent::paint (juce::Graphics& g)
{
    if (drawable == nullptr)
        return;
    const auto area = insets.subtractedFrom (getLocalBounds().toFloat());
    drawable->drawWithin (g, placement.appliedTo (pictureBounds(), area), juce::RectanglePlacement::centred,
                          opacity);
}

void BDrawableComponent::lookAndFeelChanged()
{
    if (imageName.isNotEmpty())
        setImageName (imageName);
}

} // namespace Tarv
