#include "gui/network/details/PeerTexts.h"

#include "foundation/ProductName.h"

#include <string_view>

using Tarv::BString;

BString PeerTexts::device (const Tr::NetMidiIdentity& peer)
{
    BString text;
    if (! peer.device.isEmpty())
        text = "Device: " + peer.device + (peer.host.isEmpty() ? BString() : " (" + peer.host + ")");
    if (! peer.id.isEmpty())
        text += (text.isEmpty() ? "ID: " : ", ID: ") + peer.id;
    return text;
}

BString PeerTexts::application (const Tr::NetMidiIdentity& peer)
{
    if (peer.isTarvBox())
        return peer.osVersion.isEmpty() ? BString() : "Firmware: v" + peer.osVersion;
    if (peer.app.isEmpty())
        return {};
    auto text = peer.app;
    if (! peer.appVersion.isEmpty())
        text += " v" + peer.appVersion;
    if (! peer.os.isEmpty())
        text += " on " + peer.os;
    if (! peer.osVersion.isEmpty())
        text += (peer.osVersion.view().find ('.') != std::string_view::npos ? " v" : " ") + peer.osVersion;
    return text;
}

BString PeerTexts::missingPorts (const PortFacts& facts, const Tr::NetMidiIdentity& peer)
{
    if (! facts.isConnected)
        return "Remote Direct MIDI ports are only available when connected.";
    if (! facts.hasSession)
        return {};
    if (facts.supportsPorts)
        return ! facts.isListReceived ? "Retrieving list..."
               : facts.hasRows        ? ""
                                      : "The remote device does not have any Direct MIDI ports.";
    if (peer.isTarvBox())
        return "This TarvBox firmware does not support Direct MIDI. Upgrade to version 1.5 or later.";
    if (peer.app.startsWith (Tarv::productName))
        return "The remote Tarv Network does not support Direct MIDI. Upgrade to version 1.3 or later.";
    return "The remote device does not support Direct MIDI ports.";
}
