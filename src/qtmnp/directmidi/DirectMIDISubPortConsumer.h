#pragma once

#include "qtmnp/directmidi/AbstractSubPortMIDIFactory.h"

#include <vector>

namespace Tr
{

// The MIDI ports that peers offer, as ports of this computer: "From Studio:Keys", "To Studio:Keys", and a
// virtual port "Studio:Keys" for other programs.
class DirectMIDISubPortConsumer : public AbstractSubPortMIDIFactory
{
public:
    static DirectMIDISubPortConsumer* instance();
    static DirectMIDISubPortConsumer* getExisting();

    DirectMIDISubPortConsumer();
    ~DirectMIDISubPortConsumer() override;

    // All entries of the MIDI manager that stand for ports of this peer.
    std::vector<MidiManagerDev*> collectPortDevices (const TCP_MIDI_Transceiver&) const;

    // The user doesn't want this port any more, whether its peer is there or not.
    void closeRemotePort (const QTMNP_SubPort_Info&);

    int32_t typeCode() const override;
    Tarv::BString typeName (bool isInput) const override;
    bool isExpectedBack (const RemoteSubPort&) const override;

protected:
    void subPortConnected (QTMNP_SubPort&) override;
    void subPortDisconnected (QTMNP_SubPort&, int reason) override;
};

} // namespace Tr
