#include "app/OEMWindow.h"

#include "app/panel/TarvNetContentPanel.h"
#include "gui/toolkit/pictures/BImages.h"

OEMWindow::OEMWindow (const juce::String& title) : BWindow (title)
{
    Tarv::AppEvents::getInstance()->addListener (this);
}

OEMWindow::~OEMWindow()
{
    if (auto* existing = Tarv::AppEvents::getExisting())
        existing->removeListener (this);
}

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
