#include "gui/network/list/HiddenDevicesPage.h"

#include "gui/network/list/NetMIDIHostEntry.h"
#include "gui/network/list/NetMIDIHostList.h"

HiddenDevicesPage::HiddenDevicesPage (NetMIDIHostList& deviceList) :
    ScrollableSubWindowContentPanel ("Hidden Devices"),
    list (&deviceList)
{
    addAndMakeVisible (hint);
}

void HiddenDevicesPage::layoutContent()
{
    if (list == nullptr)
        return;
    rows.begin();
    for (auto* entry : list->getEntries())
        if (entry->isHidden() && ! entry->isCovered())
        {
            if (! entry->isDeleted())
                addAndMakeVisible (entry);
            if (entry->getParentComponent() == this)
                rows.add (*entry, 10);
        }
        else if (entry->getParentComponent() == this)
            removeChildComponent (entry);

    const auto column = getColumn (getWidth());
    const int bottom = rows.end();
    hint.setText (bottom == 0
                      ? "No device is hidden."
                      : "To see a device in the main window again, swipe it to the left, or go there by "
                        "the Tab key and press the left arrow. Then press \"Unhide\".",
                  false);
    hint.setBounds (column.getStart(), bottom + 10, column.getLength(), 20);
    hint.fitHeight();
    setSize (getWidth(), hint.getBottom());
}
