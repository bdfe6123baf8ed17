#pragma once

#include "foundation/Budget.h"

#include <array>
#include <cstdint>
#include <vector>

namespace Tarv
{

class BNetAddress;

// So many a second for each computer, whatever port it sends from: a noisy one leaves the others theirs. Times
// are in seconds. Not for several threads at once.
class BudgetOfEach
{
public:
    BudgetOfEach();

    // False when that computer has taken all of its own.
    bool take (double now, const BNetAddress& sender, int mostPerSecond);

private:
    struct Computer
    {
        std::array<uint8_t, 16> address{};
        Budget budget;
    };

    std::vector<Computer> computers; // Each has its place; a newer one may take it over.
};

} // namespace Tarv
