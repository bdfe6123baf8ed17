#include "gui/network/details/DeviceInfoTexts.h"

#include "foundation/net/BNetAddressLookup.h"

DeviceInfoTexts::DeviceInfoTexts (const Tr::NetMIDIDeviceIdentity& remote, bool isManual)
{
    Tarv::BList<Tarv::BNetAddress> addresses; // each host once, without ports
    for (const auto& each : remote.addresses)
        if (const auto host = each.withPort (0); ! addresses.contains (host))
            addresses.add (host);
    if (! addresses.isEmpty())
        address = "IP: " + addresses[0].toNumericString()
                  + (isManual               ? " (manual IP)"
                     : addresses.size() > 1 ? " (default)"
                                            : "");

    if (! remote.instanceId.isEmpty())
        more += "Product Instance ID: " + remote.instanceId + "\n";
    // A device that called, but wasn't discovered, has its address as its name. That isn't a discovery name.
    if (! remote.name.isEmpty() && ! remote.displayName.isEmpty() && remote.name != remote.displayName
        && ! Tarv::parseAddress (remote.name).hasAddress())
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
