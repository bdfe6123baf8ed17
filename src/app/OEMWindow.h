#pragma once

#include "gui/toolkit/window/BWindow.h"

// The main window of this program.
class OEMWindow : public BWindow
{
public:
    using BWindow::BWindow;

    void parentHierarchyChanged() override;

protected:
    std::unique_ptr<BContentBase> createContent() override;
};
