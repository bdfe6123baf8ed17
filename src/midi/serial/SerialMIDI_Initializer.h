#pragma once

#include "midi/master/KsMasterListener.h"

namespace Tarv
{
struct CommandCall;
}

namespace Tr
{

// Executes the commands that add MIDI ports to serial ports and remove them. Stores these MIDI ports in the
// settings. Register it with KsMasterBase::addMasterListener.
class SerialMIDI_Initializer : public KsMasterListener
{
public:
    void handleMasterCommand (Tarv::BStringList& arguments) override;
    void settingsLoading (Tarv::ApplicationSettings& settings) override;
    void onSaveSettings (Tarv::ApplicationSettings& settings) override;

private:
    static void addPort (const Tarv::CommandCall& call);
    static void removePort (const Tarv::CommandCall& call);
};

} // namespace Tr
