#include "gui/toolkit/look/TarvLookAndFeel.h"

#if JUCE_MAJOR_VERSION >= 8

namespace
{

// JUCE draws a text at the pixel above its place, older versions at the nearest one.
class Renderer final : public juce::LowLevelGraphicsSoftwareRenderer
{
public:
    using LowLevelGraphicsSoftwareRenderer::LowLevelGraphicsSoftwareRenderer;

    void drawGlyphs (juce::Span<const uint16_t> glyphs, juce::Span<const juce::Point<float>> places,
                     const juce::AffineTransform& transform) override
    {
        const auto half = transform.isOnlyTranslation() ? 0.5f / getPhysicalPixelScaleFactor() : 0.0f;
        LowLevelGraphicsSoftwareRenderer::drawGlyphs (glyphs, places, transform.translated (0, half));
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
