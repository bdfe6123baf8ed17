#include "gui/toolkit/look/TarvLookAndFeel.h"

#if JUCE_MAJOR_VERSION >= 8

namespace
{

// JUCE cuts off the fraction of the pixel row at which a glyph stands, older versions took the nearest row.
class Renderer final : public juce::LowLevelGraphicsSoftwareRenderer
{
public:
    using LowLevelGraphicsSoftwareRenderer::LowLevelGraphicsSoftwareRenderer;

    void drawGlyphs (juce::Span<const uint16_t> glyphs, juce::Span<const juce::Point<float>> places,
                     const juce::AffineTransform& transform) override
    {
        if (! transform.isOnlyTranslation() || stack->transform.isRotated)
            return LowLevelGraphicsSoftwareRenderer::drawGlyphs (glyphs, places, transform);

        const auto toPixels = stack->transform.getTransform();
        for (size_t i = 0; i < glyphs.size(); ++i)
        {
            const auto place = places[i].transformedBy (transform);
            const auto y = place.transformedBy (toPixels).y;
            const auto row = static_cast<float> (juce::roundToInt (y));
            const auto inside = row + (row < 0 ? -0.25f : 0.25f); // No error of a float leads out of it.
            drawGlyph (glyphs[i],
                       juce::AffineTransform::translation (place.x, place.y + (inside - y) / toPixels.mat11));
        }
    }
};

} // namespace

std::unique_ptr<juce::LowLevelGraphicsContext>
TarvLookAndFeel::createGraphicsContext (const juce::Image& image, juce::Point<int> origin,
                                        const juce::RectangleList<int>& clip)
{
    return std::make_unique<Renderer> (image, origin, clip);
}

#endif
