#pragma once

#include "gui/toolkit/rows/TarvPropertyComponentBase.h"

// A row that only shows a text. Pages use a height of 26.
class TarvTextPropertyComponent : public TarvPropertyComponentBase
{
public:
    using TarvPropertyComponentBase::TarvPropertyComponentBase;
};
