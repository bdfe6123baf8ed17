#include "app/OEMWindow.h"

#include "app/panel/TarvNetContentPanel.h"
#include "gui/toolkit/pictures/BImages.h"

std::unique_ptr<BContentBase> OEMWindow::createContent()
{
    return std::make_unique<TarvNetContentPanel>();
}

// There is a native window, perhaps a new one: it has no icon.
void OEMWindow::parentHierarchyChanged()
{
    BWindow::parentHierarchyChanged();
    if (auto* peer = getPeer())
        peer->setIcon (Tarv::BImages::get ("trayicon.png"));
}
