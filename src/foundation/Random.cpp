#include "foundation/Random.h"

#include <random>

namespace Tarv
{

int randomRange (int a, int b)
{
    if (a >= b)
        return a;
    thread_local std::random_device device;
    return std::uniform_int_distribution<int> (a, b) (device);
}

uint32_t random32()
{
    thread_local std::random_device device;
    return device();
}

} // namespace Tarv
