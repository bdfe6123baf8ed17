#include "app/panel/OstrelPorts.h"

#include "midi/routing/MIDIAliasManager.h"
#include "midi/routing/MIDIRouter.h"
#include "midi/virtual/UserPorts.h"

#include <gtest/gtest.h>

TEST (OstrelPorts, comeAndGo)
{
    const struct
    {
        const char* status;
        int routes;
    } steps[] = { { " Activated Ostrel ports.", 20 },
                  { " Deactivated Ostrel ports.", 0 },
                  { " Activated Ostrel ports.", 20 } };

    for (const auto& [expected, routes] : steps)
    {
        Tarv::BString status;
        updateOstrelPorts (status);
        EXPECT_EQ (status, expected);
        int count = 0;
        for (int i = 0; const auto* route = Tr::MIDIRouter::instance()->getRoute (i); ++i)
            count += ! route->hasFlag (Tr::MIDIRoute::deleted);
        EXPECT_EQ (count, routes);
        EXPECT_EQ (Tr::UserPorts::read().list.size(), 20);
    }
}
