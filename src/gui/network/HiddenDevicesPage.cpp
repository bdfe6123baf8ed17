#include "gui/network/HiddenDevicesPage.h"

#include "gui/network/NetMIDIHostEntry.h"
#include "gui/network/NetMIDIHostList.h"

HiddenDevicesPage::HiddenDevicesPage (NetMIDIHostList& deviceList) :
    ScrollableSubWindowContentPanel ("Hidden Devices"),
    list (&deviceList)
{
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
    setSize (getWidth(), rows.end());
}
