#include "gui/network/DeviceInfoTexts.h"

DeviceInfoTexts::DeviceInfoTexts (const Tr::NetMIDIDeviceIdentity& remote, bool isManual)
{
    const auto& addresses = remote.addresses;
    if (! addresses.isEmpty())
        address = "IP: " + addresses[0].toNumericString()
                  + (isManual               ? " (manual IP)"
                     : addresses.size() > 1 ? " (default)"
                                            : "");

    if (! remote.instanceId.isEmpty())
        more += "Product Instance ID: " + remote.instanceId + "\n";
    if (! remote.name.isEmpty() && ! remote.displayName.isEmpty() && remote.name != remote.displayName)
        more += "Discovery Name: " + remote.name + "\n";
    if (addresses.size() < 2)
        return;
    if (! more.isEmpty())
        more += "\n";
    more += "All IP addresses:\n";
    for (const auto& each : addresses)
        if (each.isIP())
            more += " - " + each.toNumericString() + (each.isLinkLocal() ? " (link-local)" : "") + "\n";
}
