#pragma once

#include "foundation/BStringList.h"
#include "midi/master/KsMasterListener.h"

namespace Tr
{

// The virtual ports that the user made. Their names are kept in the settings, and since ports end with the
// program, they are added again at each start.
class UserPorts : public KsMasterListener
{
public:
    static Tarv::BStringList read();
    static void write (const Tarv::BStringList& names);

    // Makes or removes the port too, when the program runs.
    static void add (const Tarv::BString& name);
    static void remove (const Tarv::BString& name);

    // Other settings were read: the ports follow, when the program runs. Those of before are told.
    static void update (const Tarv::BStringList& namesBefore);

    void settingsLoading (Tarv::ApplicationSettings&) override;
    void beforeStartup() override;
    void onSaveSettings (Tarv::ApplicationSettings&) override;
};

} // namespace Tr
