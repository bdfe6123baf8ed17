#pragma once

// These functions calculate the position of a row that the user swipes, in pixels. At 0 the row is closed, at
// -`reveal` it is open. `reveal` is the width of what appears beside the row.

// Returns the position during the drag. `start` is the position when the drag began. `distance` is how far
// the mouse has moved since then.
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
