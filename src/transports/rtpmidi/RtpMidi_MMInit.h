#pragma once

#include "midi/ports/MidiManager.h"
#include "transports/rtpmidi/RtpMidiClientFactory.h"
#include "transports/rtpmidi/RtpMidiHostFactory.h"

namespace Tr
{

// Registers the two families of RTP-MIDI with the MIDI manager, and starts them with it.
class RtpMidi_MMInit : public MidiManagerInitializer
{
public:
    // Creates the families at the start of the program, so that they get all calls from the application
    // master.
    RtpMidi_MMInit()
    {
        RtpMidiClientFactory::getInstance();
        RtpMidiHostFactory::getInstance();
    }

    void onManagerReady() override
    {
        RtpMidiClientFactory::getInstance()->joinManager();
        RtpMidiHostFactory::getInstance()->joinManager();
    }

    void onStart() override
    {
        for (RtpMidiFactoryBase* const family :
             { static_cast<RtpMidiFactoryBase*> (RtpMidiClientFactory::getInstance()),
               static_cast<RtpMidiFactoryBase*> (RtpMidiHostFactory::getInstance()) })
            if (family->enabled)
                family->start();
    }
};

} // namespace Tr
