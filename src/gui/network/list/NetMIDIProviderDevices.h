#pragma once

#include "gui/network/details/NetMIDIDeviceDetails.h"
#include "gui/network/list/NetMIDIDeviceEntry.h"
#include "gui/network/list/NetMIDIHostEntryProvider.h"
#include "netmidi/devices/NetMIDIFactoryBase.h"

#include <functional>
#include <vector>

// Provides the rows of one protocol other than the program's own one. Its devices come from one or two
// families.
class NetMIDIProviderDevices : public NetMIDIHostEntryProvider, private Tr::NetMIDIFactoryBase::Listener
{
public:
    using Families = std::vector<Tr::NetMIDIFactoryBase*>;

    template <typename Page>
    static std::unique_ptr<ScrollableSubWindowContentPanel> makePageOf (NetMIDIDeviceEntry& entry)
    {
        return std::make_unique<Page> (entry);
    }

    struct Protocol
    {
        const char* id;
        const char* logoPicture;
        std::function<Families()> getFamilies; // creates the families on the first call
        std::function<Tr::NetMIDIFactoryBase::Devices()> collectDevices;
        decltype (&makePageOf<NetMIDIDeviceDetails>) makePageFor = makePageOf<NetMIDIDeviceDetails>;
    };

    explicit NetMIDIProviderDevices (const Protocol& protocolToShow);

    void rescan() override;

    // Creates the page that a click on the row opens.
    std::unique_ptr<ScrollableSubWindowContentPanel> makePage (NetMIDIDeviceEntry& entry) const
    {
        return protocol.makePageFor (entry);
    }

private:
    void start() override;
    void stop() override;

    void factoryChanged (Tr::NetMIDIFactoryBase&) override { requestRescan(); }

    const Protocol protocol;
};
