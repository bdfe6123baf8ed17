#include "app/OEMWindow.h"

#include "app/HubProgram.h"
#include "app/ProductLinks.h"
#include "app/panel/TarvNetContentPanel.h"
#include "gui/toolkit/boxes/DialogBoxW.h"
#include "gui/toolkit/pictures/BImages.h"
#include "platform/display.h"

OEMWindow::OEMWindow (const juce::String& title, HubProgram& hub) : BWindow (title), program (hub)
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
    return std::make_unique<TarvNetContentPanel> ([this] { program.start(); });
}

bool OEMWindow::hasIcon() const
{
    const auto* panel = dynamic_cast<const TarvNetContentPanel*> (getContentComponent());
    return panel != nullptr && panel->hasIcon();
}

void OEMWindow::putAway()
{
    if (hasIcon() && ! platform::canMinimise())
        setShown (false);
    else
        BWindow::putAway();
}

void OEMWindow::closeButtonPressed()
{
    if (hasIcon() || platform::canMinimise())
        return putAway();
    DialogBoxW::confirmAsync (juce::String ("Do you want to end ") + productName + "?",
                              [] (bool isConfirmed, const auto&)
                              {
                                  if (isConfirmed)
                                      juce::JUCEApplicationBase::quit();
                              });
}

// Called when there is a new native window, which has no icon yet.
void OEMWindow::parentHierarchyChanged()
{
    BWindow::parentHierarchyChanged();
    if (auto* peer = getPeer())
        peer->setIcon (Tarv::BImages::get ("trayicon.png"));
}
