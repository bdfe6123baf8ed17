#pragma once

namespace Tarv
{

// So many a second: what strangers can cause has a limit. Times are in seconds. Not for several threads at
// once.
class Budget
{
public:
    // False when all are taken.
    bool take (double now, int mostPerSecond)
    {
        if (now - begun >= 1)
        {
            begun = now;
            taken = 0;
        }
        return taken < mostPerSecond && ++taken > 0;
    }

private:
    double begun = 0;
    int taken = 0;
};

} // namespace Tarv
