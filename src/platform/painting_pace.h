#pragma once

#include <memory>

namespace juce
{
class Component;
}

namespace platform
{

// JUCE looks for something to paint at the monitor's pace, also while nothing moves: that would be most of
// what an idle hub does. While this object lives, a window that stands still is left alone for longer, and
// what changes in it then is painted at once. It lives on the message thread, and no longer than the window.
class PaintingPace
{
public:
    explicit PaintingPace (juce::Component& window);
    ~PaintingPace();

    PaintingPace (const PaintingPace&) = delete;
    PaintingPace& operator= (const PaintingPace&) = delete;

    // Something else than the window itself makes it paint.
    void uncovered();

private:
    class Implementation;
    const std::unique_ptr<Implementation> implementation;
};

} // namespace platform
