#pragma once

#include "gui/toolkit/panels/SolidComponent.h"

// What fills a window or a page: a panel with a thin line at its top.
class DefaultWindowContent : public SolidComponent
{
public:
    using SolidComponent::SolidComponent;

    void paint (juce::Graphics& g) override;
};
