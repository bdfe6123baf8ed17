#include "gui/pages/AlertLayout.h"

#include <algorithm>

namespace AlertLayout
{

static constexpr int padding = 8; // between the frame and the parts
static constexpr int gapBetweenButtons = 4;
static constexpr int buttonHeight = 30;
static constexpr int oneLine = 24;
static constexpr int leastTextWidth = 80; // of a text beside buttons

std::vector<Tarv::Alert> listForPage (const std::vector<Tarv::Alert>& alerts, const Tarv::BString& pageId)
{
    std::vector<Tarv::Alert> shown;
    for (auto alert = alerts.rbegin(); alert != alerts.rend(); ++alert)
    {
        const auto& excluded = alert->excludedViews.list;
        const bool isExcluded = ! pageId.isEmpty()
                                && std::any_of (excluded.begin(), excluded.end(),
                                                [&] (const Tarv::BString& view) { return view == pageId; });
        if (! alert->hidden && ! isExcluded)
            shown.push_back (*alert);
    }
    return shown;
}

// Places the buttons from right to left. Returns the left edge of the leftmost button.
static int placeButtons (Box& box, const std::array<int, 3>& widths, int right, int y)
{
    int left = right + gapBetweenButtons;
    for (size_t i = widths.size(); i-- > 0;)
        if (widths[i] > 0)
        {
            left -= widths[i] + gapBetweenButtons;
            box.buttons[i] = { left, y, widths[i], buttonHeight };
        }
    return left;
}

// Places the buttons below each other, for narrow windows. Returns the lower edge of the last one.
static int stackButtons (Box& box, int width, int y)
{
    for (auto& button : box.buttons)
        if (button.width > 0)
        {
            button = { padding, y, width - 2 * padding, buttonHeight };
            y = button.bottom() + gapBetweenButtons;
        }
    return y - gapBetweenButtons;
}

Box placeParts (int width, Neighbours neighbours, const Parts& parts)
{
    Box box;
    const int frameTop = neighbours.above ? 4 : 10;
    const int top = frameTop + 4; // the title and the close button have 4 pixels above them
    box.closeButton = { width - 24, top, 20, 20 };

    int textWidth = width - padding - 30;
    int y = frameTop + padding;
    if (parts.title)
    {
        box.title = { padding, top, textWidth, oneLine };
        textWidth = width - 2 * padding;
        y = box.title.bottom();
    }
    if (parts.text)
    {
        box.text = { padding, y, textWidth, parts.textHeightAt (textWidth) };
        y = box.text.bottom();
    }

    if (std::any_of (parts.buttonWidths.begin(), parts.buttonWidths.end(), [] (int w) { return w > 0; }))
    {
        y += parts.text ? 4 : 0;
        const int left = placeButtons (box, parts.buttonWidths, width - padding, y);
        const int besideButtons = left - 4 - padding;
        const bool takesLittleRoom = box.text.height <= oneLine || 2 * (width - left) + 27 < left;
        if (parts.text && takesLittleRoom && besideButtons >= leastTextWidth)
        {
            auto text = box.text;
            text.width = besideButtons;
            text.height = parts.textHeightAt (besideButtons);
            if (text.height <= box.text.height + oneLine) // otherwise the text would become a narrow column
            {
                box.text = text;
                y = std::max (text.bottom() - buttonHeight, box.closeButton.bottom() + 4);
                placeButtons (box, parts.buttonWidths, width - padding, y);
            }
        }
        y = left < padding ? stackButtons (box, width, y) : y + buttonHeight;
    }

    box.frame = { 0, frameTop, width, y + padding - frameTop };
    box.height = box.frame.bottom() + (neighbours.below ? 4 : 10);
    return box;
}

} // namespace AlertLayout
