#pragma once

#include "foundation/BInputStream.h"
#include "foundation/BOutputStream.h"

#include <juce_core/juce_core.h>

// These make streams of JUCE usable as streams of this program. The caller keeps the ownership of the JUCE
// stream. Not used yet.
class BJuceInputStream : public Tarv::BInputStream
{
public:
    explicit BJuceInputStream (juce::InputStream& source) : stream (source) {}

    int read (void* buffer, int n) override;
    int available() override;

private:
    juce::InputStream& stream;
};

class BJuceOutputStream : public Tarv::BOutputStream
{
public:
    explicit BJuceOutputStream (juce::OutputStream& target) : stream (target) {}

    bool write (const void* data, int n) override;

private:
    juce::OutputStream& stream;
};
