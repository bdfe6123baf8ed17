#include "gui/toolkit/pictures/ImageScale.h"

static const char* const scaleProperty = "scale";

double getImageScale (const juce::Image& image)
{
    if (! image.isValid())
        return 1.0;
    const double scale = image.getProperties()->getWithDefault (scaleProperty, 1.0);
    return scale != 0 ? scale : 1.0;
}

void setImageScale (juce::Image& image, double scale)
{
    if (image.isValid() && scale != 1.0)
        image.getProperties()->set (scaleProperty, scale);
}

juce::Rectangle<float> getLogicalBounds (const juce::Image& image)
{
    return image.getBounds().toFloat() / static_cast<float> (getImageScale (image));
}
