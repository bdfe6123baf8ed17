#include "gui/toolkit/pictures/BImages.h"

#include "gui/toolkit/pictures/BDrawables.h"
#include "gui/toolkit/pictures/ImageScale.h"
#include "gui/toolkit/pictures/PictureCache.h"

namespace Tarv
{

// Computed for each request, because it changes with the displays and with the program's zoom.
static double densityOfDisplays()
{
    double density = 1.0;
    for (const auto& display : juce::Desktop::getInstance().getDisplays().displays)
        density = std::max (density, display.scale);
    return density;
}

int BImages::scaleFor (double density)
{
    return density >= 2.1 ? 3 : density >= 1.1 ? 2 : 1;
}

static juce::Image draw (const juce::String& name, int scale)
{
    const auto drawable = BDrawables::get (name.upToLastOccurrenceOf (".", false, false) + ".svg");
    if (drawable == nullptr)
        return {};

    const auto size = drawable->getDrawableBounds() * static_cast<float> (scale);
    juce::Image image (juce::Image::ARGB, juce::roundToInt (size.getWidth()),
                       juce::roundToInt (size.getHeight()), true);
    juce::Graphics g (image);
    drawable->draw (g, 1.0f, juce::AffineTransform::scale (static_cast<float> (scale)));
    setImageScale (image, scale);
    return image;
}

juce::Image BImages::get (const juce::String& name)
{
    auto& cache = PictureCache<juce::Image>::getInstance();
    const auto wanted = pictureNameForLook (name);
    const auto scale = scaleFor (densityOfDisplays());
    const auto key = wanted + "#" + juce::String (scale);
    if (const auto* known = cache.find (key))
        return *known;

    auto image = draw (wanted, scale);
    if (image.isValid())
        cache.add (key, image);
    return image;
}

} // namespace Tarv
