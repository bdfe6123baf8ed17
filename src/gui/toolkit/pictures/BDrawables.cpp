#include "gui/toolkit/pictures/BDrawables.h"

#include "foundation/ErrorMessageCallback.h"
#include "foundation/system/Resources.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"
#include "gui/toolkit/pictures/BImages.h"
#include "gui/toolkit/pictures/ImageScale.h"
#include "gui/toolkit/pictures/PictureCache.h"
#include "gui/toolkit/pictures/RetinaDrawableImage.h"

namespace Tarv
{

juce::String pictureNameForLook (const juce::String& name)
{
    return TarvLookAndFeel::isDarkLook() ? name.replace ("_light", "_dark") : name;
}

static std::shared_ptr<juce::Drawable> load (const juce::String& name)
{
    if (name.endsWithIgnoreCase (".svg"))
    {
        const auto file = loadResourceData (name.toRawUTF8());
        std::shared_ptr<juce::Drawable> drawable =
            juce::Drawable::createFromImageData (file.data, static_cast<size_t> (file.size));
        if (drawable == nullptr)
            debugPrintf (2, "cannot load image: %s", name.toRawUTF8());
        return drawable;
    }

    const auto image = BImages::get (name);
    if (! image.isValid())
        return nullptr;

    const auto scale = getImageScale (image);
    const auto drawable = scale != 1.0 ? std::make_shared<RetinaDrawableImage> (scale)
                                       : std::make_shared<juce::DrawableImage>();
    drawable->setImage (image);
    return drawable;
}

std::shared_ptr<juce::Drawable> BDrawables::get (const juce::String& name)
{
    auto& cache = PictureCache<std::shared_ptr<juce::Drawable>>::getInstance();
    const auto wanted = pictureNameForLook (name);
    if (const auto* known = cache.find (wanted))
        return *known;

    auto drawable = load (wanted);
    if (drawable != nullptr)
        cache.add (wanted, drawable);
    return drawable;
}

} // namespace Tarv
