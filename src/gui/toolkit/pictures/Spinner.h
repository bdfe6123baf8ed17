#pragma once

#include "gui/toolkit/pictures/AnimationComponent.h"

// Turns while something is being done.
class Spinner : public AnimationComponent
{
public:
    Spinner()
    {
        loadStrip ("animation_spinner_light.png", 20, true, true);
        setSize (getFrameWidth(), getFrameHeight());
    }
};
