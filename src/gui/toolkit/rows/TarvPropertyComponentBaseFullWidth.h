#pragma once

#include "gui/toolkit/rows/TarvPropertyComponentBase.h"

// A row without a name. The editor has the full width.
class TarvPropertyComponentBaseFullWidth : public TarvPropertyComponentBase
{
public:
    using TarvPropertyComponentBase::TarvPropertyComponentBase;

    void resized() override;

protected:
    // Places the editor.
    virtual void layoutEditor (juce::Rectangle<int> area);

    void paintRowLabel (juce::Graphics&, int, int) override {}
};
