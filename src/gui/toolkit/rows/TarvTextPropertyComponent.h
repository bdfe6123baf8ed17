#pragma once

#include "gui/toolkit/rows/TarvPropertyComponentBase.h"

// A row that only tells something. Pages make it 26 high.
class TarvTextPropertyComponent : public TarvPropertyComponentBase
{
public:
    using TarvPropertyComponentBase::TarvPropertyComponentBase;
};
