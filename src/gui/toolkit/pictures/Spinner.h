#pragma once

#include "gui/toolkit/pictures/AnimationComponent.h"

// Shows that the program is busy.
class Spinner : public AnimationComponent
{
public:
    Spinner()
    {
        loadStrip ("animation_spinner_light.png", 20, true, true);
        setSize (getFrameWidth(), getFrameHeight());
    }
};
