#pragma once

#include "gui/toolkit/panels/SolidComponent.h"

// A panel with a thin line at its top, which fills a window or a page.
class DefaultWindowContent : public SolidComponent
{
public:
    using SolidComponent::SolidComponent;

    void paint (juce::Graphics& g) override;
};
