// ctest: address-only
#include "gui/network/details/RtpMidiDeviceDetails.h"

#include "gui/network/DeviceListWindow.h"
#include "transports/rtpmidi/RtpMidiFixture.h"

namespace Tr
{
namespace
{

class RtpMidiPage : public RtpMidiFixture
{
protected:
    NetMIDIFactoryBase::Devices shown;
    DeviceListWindow window{ { NetMIDIProviderDevices::Protocol{
        "rtpmidi", "rtpmidi_logo_light.svg", [this] { return NetMIDIProviderDevices::Families{ &clients }; },
        [this] { return shown; }, NetMIDIProviderDevices::makePageOf<RtpMidiDeviceDetails> } } };
};

} // namespace

TEST_F (RtpMidiPage, tellsWhatTheSessionMeasures)
{
    auto& client = connectClient();
    shown = { sessions.back() };
    window.list->refresh();
    window.openRow();
    EXPECT_TRUE (window.shows ("Lost packets: 0"));
    EXPECT_TRUE (window.shows ("Average Latency: 1.000ms"));
    wire.delay = 5;
    wire.run (60000); // Only the packets that compare the clocks are sent.
    EXPECT_TRUE (support::runUntil ([&] { return window.shows ("Average Latency: 5.000ms"); }));

    client.disconnect (false, NetMIDIDeviceBase::userDisconnected, {});
    wire.run (2000);
    window.list->refresh();
    EXPECT_FALSE (window.shows ("Average Latency: 5.000ms"));
    EXPECT_FALSE (window.shows ("Lost packets: 0"));
}

} // namespace Tr
