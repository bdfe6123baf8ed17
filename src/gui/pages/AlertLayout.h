#pragma once

#include "foundation/Alerts.h"

#include <array>
#include <functional>
#include <vector>

// Decides which alerts a view shows, and where the parts of their boxes are. It needs no components.
namespace AlertLayout
{

// Returns the alerts that the page with this id shows, the newest first. An empty id means that the view
// isn't on a page.
std::vector<Tarv::Alert> listForPage (const std::vector<Tarv::Alert>& alerts, const Tarv::BString& pageId);

struct Area
{
    int x = 0, y = 0, width = 0, height = 0;

    int right() const { return x + width; }

    int bottom() const { return y + height; }

    bool operator== (const Area&) const = default;
};

// Whether there are boxes directly above and below. The gap between two boxes is smaller than the gap above
// the first box and below the last one.
struct Neighbours
{
    bool above = false, below = false;

    bool operator== (const Neighbours&) const = default;
};

struct Parts
{
    bool title = false, text = false;
    std::array<int, 3> buttonWidths{};           // 0: no such button
    std::function<int (int width)> textHeightAt; // returns the height of the wrapped text
};

struct Box
{
    Area closeButton, title, text;
    std::array<Area, 3> buttons;
    Area frame; // painted around the parts
    int height = 0;
};

Box placeParts (int width, Neighbours neighbours, const Parts& parts);

} // namespace AlertLayout
