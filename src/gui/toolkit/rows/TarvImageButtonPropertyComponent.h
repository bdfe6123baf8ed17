#pragma once

#include "gui/toolkit/pictures/BDrawableComponent.h"
#include "gui/toolkit/rows/TarvButtonPropertyComponent.h"

// A row that can be clicked, with a picture at its right end.
class TarvImageButtonPropertyComponent : public TarvButtonPropertyComponent
{
public:
    // If `imageName` is empty, there is no picture.
    TarvImageButtonPropertyComponent (const juce::String& name, const juce::String& imageName,
                                      float imageHeight, Listener* rowListener, int id);

    void enablementChanged() override;

protected:
    Tarv::BDrawableComponent image;
};
