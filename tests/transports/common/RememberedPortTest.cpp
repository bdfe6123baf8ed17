#include "transports/common/RememberedPort.h"

#include "foundation/ApplicationSettings.h"
#include "support/NetworkHosts.h"

#include <fstream>
#include <gtest/gtest.h>
#include <memory>

using namespace Tr;

namespace
{

// The program's own protocol needs port 37000. The system may assign any port before that protocol starts.
TEST (RememberedPortTest, leavesThePortOfTheOwnProtocolFree)
{
    const support::NetworkHosts computer (1);
    const support::NetworkHosts::Visit inside (computer, 0);
    std::ofstream ("/proc/sys/net/ipv4/ip_local_port_range") << "37000 37000";
    const std::unique_ptr<Tarv::ApplicationSettings> settings (Tarv::ApplicationSettings::getInstance());
    auto* const section = settings->getSection ("Family");
    for (const int stored : { 0, 37000 })
    {
        section->setInt ("LastPort.Studio", stored);
        Tarv::BSocketUDP socket ("Test");
        const int port = openRememberedPort (socket, "Family", "Studio");
        EXPECT_GT (port, 37000) << stored;
        EXPECT_EQ (section->getInt ("LastPort.Studio", 0), port) << stored;
        socket.close (true);
    }
}

} // namespace
