#pragma once

#include "gui/network/NetMIDIHostEntryProvider.h"
#include "netmidi/NetMIDIFactoryBase.h"

#include <functional>
#include <vector>

// The devices of one protocol other than the own one, from one family or two.
class NetMIDIProviderDevices : public NetMIDIHostEntryProvider, private Tr::NetMIDIFactoryBase::Listener
{
public:
    using Families = std::vector<Tr::NetMIDIFactoryBase*>;

    struct Protocol
    {
        const char *name, *id;
        const char* logoPicture;
        std::function<Families()> getFamilies; // They are made on first use.
        std::function<Tr::NetMIDIFactoryBase::Devices()> collectDevices;
    };

    explicit NetMIDIProviderDevices (const Protocol& protocolToShow);

    void rescan() override;

private:
    void start() override;
    void stop() override;

    void factoryChanged (Tr::NetMIDIFactoryBase&) override { requestRescan(); }

    const Protocol protocol;
};
