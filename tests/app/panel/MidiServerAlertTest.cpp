// ctest: lock=jack address-only link=gui_test_support
#include "app/panel/MidiServerAlert.h"

#include "foundation/Alerts.h"
#include "support/GuiTest.h"
#include "support/JackServer.h"

using support::runUntil;

TEST (MidiServerAlert, staysUntilAServerRuns)
{
    support::JackServer server (support::JackServer::Start::later);
    const MidiServerAlert alert;
    const auto isShown = [] { return Tarv::Alerts::getInstance()->find (MidiServerAlert::id).has_value(); };
    EXPECT_TRUE (runUntil (isShown));
    server.start();
    EXPECT_TRUE (runUntil ([&] { return ! isShown(); }));
}
