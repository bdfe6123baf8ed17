#include "gui/toolkit/look/TarvLookAndFeel.h"

#if JUCE_MAJOR_VERSION >= 8

namespace
{

// Rounds the vertical position of a glyph to the nearest row of pixels, as older versions of JUCE did. JUCE 8
// cuts off the fraction.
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
            // A position inside the row, so that rounding errors can't lead to another row.
            const auto inside = row + (row < 0 ? -0.25f : 0.25f);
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
