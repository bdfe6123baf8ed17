#pragma once

#include "midi/ports/MidiManager.h"
#include "transports/netmidi2/M2NetClientFactory.h"
#include "transports/netmidi2/M2NetDirectHostProvider.h"
#include "transports/netmidi2/M2NetHostFactory.h"

namespace Tr
{

// Joins the two families of Network MIDI 2.0 to the MIDI manager and starts them with it.
class M2Net_MMInit : public MidiManagerInitializer
{
public:
    // The families hear the master from the start of the program on.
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
        Tarv::AutoDelete::deleteBeforeOthers (M2NetDirectHostProvider::getInstance()); // It uses the hosts.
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
