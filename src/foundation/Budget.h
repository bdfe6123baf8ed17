#pragma once

namespace Tarv
{

// Limits how often something may happen in a second, so that strangers can't cause unlimited work. Times are
// in seconds. Not thread-safe.
class Budget
{
public:
    // Returns false if this second's budget is used up.
    bool take (double now, int maxPerSecond)
    {
        if (now - begun >= 1)
        {
            begun = now;
            taken = 0;
        }
        return taken < maxPerSecond && ++taken > 0;
    }

private:
    double begun = 0;
    int taken = 0;
};

} // namespace Tarv
