// ctest: address-only link=gui_test_support
#include "app/panel/MidiAlert.h"

#include "foundation/Alerts.h"
#include "support/GuiTest.h"
#include "support/JackServer.h"

using support::runUntil;

TEST (MidiAlert, staysUntilAServerRuns)
{
    support::JackServer server (support::JackServer::Start::later);
    const MidiAlert alert;
    const auto isShown = [] { return Tarv::Alerts::getInstance()->find (MidiAlert::id).has_value(); };
    EXPECT_TRUE (runUntil (isShown));
    server.start();
    EXPECT_TRUE (runUntil ([&] { return ! isShown(); }));
}
