#pragma once

#include "midi/ports/MidiManager.h"
#include "transports/netmidi2/M2NetClientFactory.h"
#include "transports/netmidi2/M2NetDirectHostProvider.h"
#include "transports/netmidi2/M2NetHostFactory.h"

namespace Tr
{

// Registers the two families of Network MIDI 2.0 with the MIDI manager, and starts them with it.
class M2Net_MMInit : public MidiManagerInitializer
{
public:
    // Creates the families at the start of the program, so that they get all calls from the application
    // master.
    M2Net_MMInit()
    {
        M2NetClientFactory::getInstance();
        M2NetHostFactory::getInstance();
        M2NetDirectHostProvider::getInstance();
    }

    void onManagerReady() override
    {
        M2NetClientFactory::getInstance()->joinManager();
        M2NetHostFactory::getInstance()->joinManager();
        Tarv::AutoDelete::deleteBeforeOthers (M2NetDirectHostProvider::getInstance()); // it uses the hosts
    }

    void onStart() override
    {
        for (M2NetFactoryBase* const family :
             { static_cast<M2NetFactoryBase*> (M2NetClientFactory::getInstance()),
               static_cast<M2NetFactoryBase*> (M2NetHostFactory::getInstance()) })
            if (family->enabled)
                family->start();
        M2NetDirectHostProvider::getInstance()->start();
    }
};

} // namespace Tr
