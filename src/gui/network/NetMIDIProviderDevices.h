#pragma once

#include "gui/network/NetMIDIDeviceEntry.h"
#include "gui/network/NetMIDIHostEntryProvider.h"
#include "netmidi/NetMIDIFactoryBase.h"

#include <functional>
#include <vector>

// The devices of one protocol other than the own one, from one family or two.
class NetMIDIProviderDevices : public NetMIDIHostEntryProvider, private Tr::NetMIDIFactoryBase::Listener
{
public:
    using Families = std::vector<Tr::NetMIDIFactoryBase*>;

    template <typename Row>
    static std::unique_ptr<NetMIDIDeviceEntry> makeRow (NetMIDIHostEntryProvider& source,
                                                        const NetMIDIDeviceEntry::Device& device,
                                                        const juce::String& logoPicture)
    {
        return std::make_unique<Row> (source, device, logoPicture);
    }

    struct Protocol
    {
        const char* id;
        const char* logoPicture;
        std::function<Families()> getFamilies; // They are made on first use.
        std::function<Tr::NetMIDIFactoryBase::Devices()> collectDevices;
        decltype (&makeRow<NetMIDIDeviceEntry>) makeRowFor = makeRow<NetMIDIDeviceEntry>;
    };

    explicit NetMIDIProviderDevices (const Protocol& protocolToShow);

    void rescan() override;

private:
    void start() override;
    void stop() override;

    void factoryChanged (Tr::NetMIDIFactoryBase&) override { requestRescan(); }

    const Protocol protocol;
};
