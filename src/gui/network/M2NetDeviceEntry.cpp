#include "gui/network/M2NetDeviceEntry.h"

#include "gui/network/M2NetPasswordPage.h"
#include "gui/network/NetMIDIHostEntryProvider.h"

void M2NetDeviceEntry::passwordClicked()
{
    auto client = std::dynamic_pointer_cast<Tr::M2NetClientDevice> (getDevice());
    if (auto* list = getProvider().getListener(); client != nullptr && list != nullptr)
        list->openPage (std::make_unique<M2NetPasswordPage> (client,
                                                             [row = SafePointer<M2NetDeviceEntry> (this)]
                                                             {
                                                                 if (row != nullptr)
                                                                     row->disconnectClicked();
                                                             }));
}
