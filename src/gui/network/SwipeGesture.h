#pragma once

// How far a row lies to the left of its place while it is swiped: 0 closed, -reveal open. What it reveals is
// `reveal` wide.

// `start` is where the row lay when the drag began, `distance` how far the mouse has gone since.
constexpr int swipedOffset (int start, int distance, int reveal)
{
    const int offset = start + distance;
    if (offset >= 0)
        return 0;
    if (start == 0)
        return offset < -(reveal / 2) ? -reveal : offset;
    return offset > -(reveal / 2) ? 0 : offset < -reveal ? -reveal : offset;
}

// It stays open or closes.
constexpr int releasedOffset (int offset, int reveal)
{
    return offset == -reveal ? offset : 0;
}
