#include "gui/toolkit/rows/TarvImageButtonPropertyComponent.h"

TarvImageButtonPropertyComponent::TarvImageButtonPropertyComponent (const juce::String& name,
                                                                    const juce::String& imageName,
                                                                    float imageHeight, Listener* rowListener,
                                                                    int id) :
    TarvButtonPropertyComponent (30, id, name, rowListener)
{
    if (imageName.isEmpty())
        return;
    image.setImageName (imageName);
    image.setHeightKeepingAspect (imageHeight);
    image.setInsets ({ 3, 3, 3, 3 });
    image.resizeToDrawable();
    image.setInterceptsMouseClicks (false, false);
    addAndMakeVisible (image);
}

void TarvImageButtonPropertyComponent::enablementChanged()
{
    TarvButtonPropertyComponent::enablementChanged();
    image.setOpacity (isEnabled() ? 1.0f : 0.5f);
}
