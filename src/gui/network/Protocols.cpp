#include "gui/network/Protocols.h"

struct ProtocolName
{
    const char *id, *name;
};

static constexpr ProtocolName protocols[] = { { "tarvnet", "Tarv Network MIDI" },
                                              { "midi2net", "Network MIDI 2.0" },
                                              { "rtpmidi", "RTP-MIDI" },
                                              { "tcpmidi", "Allen & Heath TCP-MIDI" } };

Tarv::BString protocolDisplayName (const Tarv::BString& id)
{
    for (const auto& protocol : protocols)
        if (id == protocol.id)
            return protocol.name;
    return {};
}
