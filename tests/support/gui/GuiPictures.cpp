#include "support/GuiPictures.h"

#include "gui/toolkit/look/TarvLookAndFeel.h"

#include <map>

namespace support
{

static std::vector<int> percentsToKeep()
{
    if (std::getenv ("TARV_PICTURES") == nullptr)
        return { 100 };
    return { 100, 125, 150, 200 };
}

static std::string pictureName (const std::string& name, int percent)
{
    return name + (TarvLookAndFeel::isDarkLook() ? "-dark-" : "-light-") + std::to_string (percent);
}

void inBothLooks (const std::function<void()>& function)
{
    for (const bool dark : { false, true })
    {
        chooseLook (dark);
        runMessages();
        function();
    }
}

void keepPictures (juce::Component& component, const std::string& name)
{
    inBothLooks (
        [&]
        {
            for (const int percent : percentsToKeep())
                keepPicture (pictureOf (component, static_cast<float> (percent) / 100),
                             pictureName (name, percent));
        });
}

namespace
{

struct State
{
    const char* name;
    std::function<void (juce::Component&)> enter, leave;
};

const std::vector<State>& allStates()
{
    static const auto leaveMouse = [] (juce::Component& part)
    {
        moveMouse (part, { -20, -20 }); // moved away while pressed, so that the release is no click
        release (part, { -20, -20 });
    };
    static const auto setOn = [] (juce::Component& part, bool on)
    {
        auto* button = dynamic_cast<juce::Button*> (&part);
        if (button != nullptr && button->getClickingTogglesState())
            button->setToggleState (on, juce::dontSendNotification);
    };
    static const std::vector<State> states = {
        { "at rest", leaveMouse, leaveMouse },
        { "under the mouse",
          [] (auto& part) {
              moveMouse (part, { 12, part.getHeight() / 2 });
          },
          leaveMouse },
        { "pressed",
          [] (auto& part) {
              press (part, { 12, part.getHeight() / 2 });
          },
          leaveMouse },
        { "focused", [] (auto& part) { part.grabKeyboardFocus(); },
          [] (auto&) { juce::Component::unfocusAllComponents(); } },
        { "on", [] (auto& part) { setOn (part, true); }, [] (auto& part) { setOn (part, false); } },
        { "disabled", [] (auto& part) { part.setEnabled (false); },
          [] (auto& part) { part.setEnabled (true); } },
    };
    return states;
}

// Takes a picture of the whole window and cuts the part out, so that everything lies on the same pixels as in
// the window.
juce::Image pictureOfPart (juce::Component& part, float scale)
{
    auto* window = part.getTopLevelComponent();
    const auto area = window->getLocalArea (&part, part.getLocalBounds()).expanded (4);
    const auto whole = pictureOf (*window, scale);
    return whole.getClippedImage ((area.toFloat() * scale).getSmallestIntegerContainer());
}

} // namespace

void keepStates (const std::vector<juce::Component*>& parts, const std::string& name)
{
    // The size must be a whole number of pixels at every scale. Otherwise the picture would be stretched a
    // little.
    auto* window = parts[0]->getTopLevelComponent();
    window->setSize ((window->getWidth() + 3) / 4 * 4, (window->getHeight() + 3) / 4 * 4);

    inBothLooks (
        [&]
        {
            std::map<int, std::vector<std::vector<juce::Image>>> pictures; // by percent, part and state
            for (auto* part : parts)
            {
                for (const int percent : percentsToKeep())
                    pictures[percent].emplace_back();
                for (const auto& state : allStates())
                {
                    state.enter (*part);
                    runMessages();
                    for (const int percent : percentsToKeep())
                        pictures[percent].back().push_back (
                            pictureOfPart (*part, static_cast<float> (percent) / 100));
                    EXPECT_TRUE (
                        hasInk (pictures[100].back().back(), pictures[100].back().back().getBounds()))
                        << part->getName() << " shows nothing " << state.name;
                    state.leave (*part);
                    runMessages();
                }
            }

            for (const auto& [percent, lines] : pictures)
            {
                int width = 0, height = 0;
                for (const auto& line : lines)
                {
                    width = std::max (width, line[0].getWidth());
                    height += line[0].getHeight();
                }
                juce::Image sheet (juce::Image::RGB, width * static_cast<int> (allStates().size()), height,
                                   true);
                juce::Graphics g (sheet);
                g.fillAll (TarvLookAndFeel::getWindowBackground());
                int y = 0;
                for (const auto& line : lines)
                {
                    for (size_t column = 0; column < line.size(); ++column)
                        g.drawImageAt (line[column], static_cast<int> (column) * width, y);
                    y += line[0].getHeight();
                }
                keepPicture (sheet, pictureName (name, percent));
            }
        });
}

} // namespace support
