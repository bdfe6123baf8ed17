#pragma once

#include "foundation/ListenerList.h"
#include "qtmnp/directmidi/AbstractSubPortMIDIFactory.h"

#include <vector>

namespace Tr
{

// The MIDI ports that peers offer, as ports of this computer: "From Studio:Keys", "To Studio:Keys", and a
// virtual port "Studio:Keys" for other programs.
class DirectMIDISubPortConsumer : public AbstractSubPortMIDIFactory
{
public:
    // Called newest first.
    class Listener
    {
    public:
        virtual ~Listener() = default;

        virtual void subPortConnected (QTMNP_SubPort&) {}

        virtual void subPortDisconnected (QTMNP_SubPort&, int /*reason*/) {}

        // The name for the virtual port; an empty one means that there is to be none.
        virtual void adjustPortName (QTMNP_SubPort&, Tarv::BString& /*name*/) {}

        // False keeps the virtual port of that name as it is now.
        virtual bool mayCreateVirtualPorts (QTMNP_SubPort&, const Tarv::BString& /*name*/) { return true; }
    };

    static DirectMIDISubPortConsumer* instance();
    static DirectMIDISubPortConsumer* getExisting();

    DirectMIDISubPortConsumer();
    ~DirectMIDISubPortConsumer() override;

    Tarv::ListenerList<Listener> listeners;

    // Whether a virtual port "HOST:NAME" belongs to the port of a peer that is open or being opened. With
    // `includePending`, also to one that is to be opened again.
    bool isKnownPortName (const Tarv::BString& text, bool includePending) const;

    // All entries of the MIDI manager that stand for ports of this peer.
    std::vector<MidiManagerDev*> collectPortDevices (const TCP_MIDI_Transceiver&) const;

    // The user doesn't want this port any more, whether its peer is there or not.
    void closeRemotePort (const QTMNP_SubPort_Info&);

    int32_t typeCode() const override;
    Tarv::BString typeName (bool isInput) const override;
    Tarv::BString makePortName (QTMNP_SubPort&, const Tarv::BString& name) override;
    bool mayCreateVirtualPorts (QTMNP_SubPort&, const Tarv::BString& name) override;

protected:
    void subPortConnected (QTMNP_SubPort&) override;
    void subPortDisconnected (QTMNP_SubPort&, int reason) override;
};

} // namespace Tr
