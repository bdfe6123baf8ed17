#pragma once

#include <memory>

namespace juce
{
class Component;
}

namespace platform
{

// Saves processor time while a window stands still. JUCE checks at the monitor's refresh rate whether there
// is something to paint, even if nothing changes. That would be most of the work of an idle hub. While this
// object exists, JUCE checks a still window less often, and changes are painted at once. Use it only on the
// message thread, and destroy it before the window.
class PaintingPace
{
public:
    explicit PaintingPace (juce::Component& window);
    ~PaintingPace();

    PaintingPace (const PaintingPace&) = delete;
    PaintingPace& operator= (const PaintingPace&) = delete;

    // Call this when the window must be painted although nothing in it has changed.
    void uncovered();

private:
    class Implementation;
    const std::unique_ptr<Implementation> implementation;
};

} // namespace platform
