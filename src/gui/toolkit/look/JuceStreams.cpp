#include "gui/toolkit/look/JuceStreams.h"

#include <algorithm>
#include <climits>

int BJuceInputStream::read (void* buffer, int n)
{
    return stream.isExhausted() ? 0 : stream.read (buffer, n);
}

int BJuceInputStream::available()
{
    const auto length = stream.getTotalLength();
    return static_cast<int> (std::clamp<juce::int64> (length - stream.getPosition(), 0, INT_MAX));
}

bool BJuceOutputStream::write (const void* data, int n)
{
    return n <= 0 || stream.write (data, static_cast<size_t> (n));
}
