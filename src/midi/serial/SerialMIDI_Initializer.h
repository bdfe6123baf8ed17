#pragma once

#include "foundation/BString.h"
#include "midi/master/KsMasterListener.h"

namespace Tr
{

// The commands that give MIDI ports to serial ports and take them away, and what the settings keep of them.
// Register it with KsMasterBase::addMasterListener.
class SerialMIDI_Initializer : public KsMasterListener
{
public:
    void handleMasterCommand (Tarv::BStringList& arguments) override;
    void settingsLoading (Tarv::ApplicationSettings& settings) override;
    void onSaveSettings (Tarv::ApplicationSettings& settings) override;

private:
    static void addPort (const Tarv::BString& serialPort, const Tarv::BString& midiName);
    static void removePort (const Tarv::BString& serialPort);
};

} // namespace Tr
