#pragma once

// The position of a row while the user swipes it, in pixels: 0 is closed, -`reveal` is open. `reveal` is the
// width of what appears beside the row.

// `start` is the row's position when the drag began. `distance` is how far the mouse has moved since then.
constexpr int swipedOffset (int start, int distance, int reveal)
{
    const int offset = start + distance;
    if (offset >= 0)
        return 0;
    if (start == 0)
        return offset < -(reveal / 2) ? -reveal : offset;
    return offset > -(reveal / 2) ? 0 : offset < -reveal ? -reveal : offset;
}

// Returns where the row goes when the user releases it. It stays open only if it was completely open.
constexpr int releasedOffset (int offset, int reveal)
{
    return offset == -reveal ? offset : 0;
}
