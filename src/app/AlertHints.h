#pragma once

#include "foundation/Alerts.h"

// In a terminal alerts have no buttons. This logs behind each question which command answers it.
class AlertHints : public Tarv::Alerts::Listener
{
public:
    AlertHints() { Tarv::Alerts::getInstance()->addListener (this); }

    ~AlertHints() override;

    void onAlertNew (const Tarv::Alert& alert) override;
    void onAlertChanged (const Tarv::Alert& alert) override;
};
