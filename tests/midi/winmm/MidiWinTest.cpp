#include "midi/ports/ManagerFixture.h"
#include "midi/ports/TypeCodes.h"
#include "midi/winmm/FakeWinmm.h"
#include "midi/winmm/MidiWinFactory.h"
#include "midi/winmm/WinInputRing.h"
#include "support/LogCapture.h"

namespace Tr
{

using testing::Contains;
using testing::ElementsAre;

// Collects what arrives at the manager, and does what the test wants with each message.
class Listener : public MIDIMessageListener
{
public:
    explicit Listener (MidiManager& owner) : manager (owner) { manager.addMessageListener (this); }

    ~Listener() override { manager.messageListeners.remove (this); }

    void receive (MIDIAlias*, MIDIMessage& message, bool&) override
    {
        if (onMessage)
            onMessage();
        const std::lock_guard hold (lock);
        received.emplace_back (message.data, message.data + message.length);
    }

    size_t count()
    {
        const std::lock_guard hold (lock);
        return received.size();
    }

    std::function<void()> onMessage;
    std::vector<Bytes> received;

private:
    MidiManager& manager;
    std::mutex lock;
};

class MidiDevices : public ManagerFixture
{
protected:
    MidiDevices() : factory (*MidiWinFactory::instance())
    {
        manager.addFactory (&factory);
        manager.setStopped (false);
    }

    ~MidiDevices() override
    {
        manager.setStopped (true, true);
        delete &factory;
        for (auto& list : fake().devices)
            list.clear();
        fake().mapper.clear();
        fake().completion = FakeWinmm::Completion::atOnce;
        fake().takeCalls();
    }

    int plugIn (bool isInput, const char16_t* name, const char16_t* path)
    {
        fake().devices[isInput].push_back ({ name, path });
        factory.portsChanged();
        manager.refreshDeviceList (true);
        (isInput ? in (Tarv::BString (name).c_str()) : out (Tarv::BString (name).c_str()))
            ->addRequester (&requester);
        return manager.findDeviceIndex (Tarv::BString (name), isInput);
    }

    static constexpr uint32_t note = 0x90 + 60 * 256 + 64 * 65536;

    MIDIDeviceRequester requester;
    MidiWinFactory& factory;
};

TEST_F (MidiDevices, areListedByTheirBestName)
{
    const std::string usb = "SYSTEM\\CurrentControlSet\\Enum\\USB\\";
    fake().registry = { { usb + "VID_1&PID_2&MI_00\\6&abc&0&0000|Service", "USBAudio" },
                        { usb + "VID_1&PID_2&MI_00\\6&abc&0&0000|FriendlyName", "2- Grand Keys " },
                        { usb + "VID_1&PID_2\\SERIAL7|ParentIdPrefix", "6&ABC&0" },
                        { usb + "VID_3&PID_4\\7&x|Service", "other" } };
    fake().registryKeys[usb + "VID_1&PID_2"] = { "OTHER", "SERIAL7" };
    fake().mapper = u"Mapper";
    fake().devices[0] = { { u"2- USB MIDI", u"\\\\?\\usb#VID_3&PID_4#7&x#{a}" },
                          { u"no caps", u"" },
                          { u"  ", u"" },
                          { u"1- USB MIDI", u"\\\\?\\USB#VID_1&PID_2&MI_00#6&abc&0&0000#{a}" } };

    factory.portsChanged();
    MidiDeviceFactory::Descriptors ports;
    factory.descriptors (false, ports);
    std::vector<std::string> found;
    for (const auto* port : ports)
        found.push_back (
            Tarv::BString::format ("%d %s %s", port->index, port->name.c_str(), port->portId.c_str())
                .c_str());
    EXPECT_THAT (found, ElementsAre ("4 Grand Keys SERIAL7", "0 Mapper ", "1 USB MIDI "));
}

TEST_F (MidiDevices, sendShortAndLongMessages)
{
    const auto index = plugIn (false, u"Synth", u"a");
    ASSERT_NE (fake().find (0, false), 0u);
    const auto port = manager.getDevice (index, false)->getState()->port;
    auto& output = static_cast<MidiOutputBase&> (*port);

    const struct
    {
        Bytes message;
        const char* call;
    } cases[] = {
        { { 0x90, 60, 64 }, "short 4209808" },
        { { 0xC0, 5 }, "short 1472" },
        { { 0xF8 }, "short 248" },
        { { 0x90, 60 }, "long 2" },
        { { 0xF0, 1, 0xF7 }, "long 3" },
        { { 0xF0, 1, 2, 3, 0xF7 }, "long 5" },
    };

    const auto send = [&] (const Bytes& bytes)
    { return output.send (MIDIMessage (bytes.data(), static_cast<int> (bytes.size()))); };
    for (const auto& test : cases)
    {
        EXPECT_TRUE (send (test.message));
        EXPECT_THAT (fake().takeCalls(), ElementsAre (test.call));
    }
    EXPECT_FALSE (send ({}));
    EXPECT_EQ (output.pendingCount(), 0);

    // Messages that the driver finishes later, or only when the port closes.
    fake().completion = FakeWinmm::Completion::whenAsked;
    EXPECT_TRUE (send ({ 0xF0, 1, 2, 0xF7 }));
    EXPECT_EQ (output.pendingCount(), 1);
    fake().finish (fake().find (0, false));
    EXPECT_EQ (output.pendingCount(), 0);
    EXPECT_TRUE (send ({ 0xF0, 1, 2, 0xF7 }));
    manager.closeOutput (index);
    EXPECT_EQ (output.pendingCount(), 0);
}

TEST_F (MidiDevices, anOutputThatWasAwayForAMomentOpensAgain)
{
    const auto index = plugIn (false, u"Synth", u"a");
    const auto first = fake().find (0, false);
    ASSERT_NE (first, 0u);

    manager.checkPendingTimer.interval = 20;
    fake().send (first, MOM_CLOSE, 0);
    MIDIMessage message ("\x90<@", 3);
    manager.sendToAlias (out ("Synth"), message);
    EXPECT_TRUE (waitFor ([&] { return fake().find (0, false) > first; }));
    EXPECT_TRUE (waitFor ([&] { return manager.getDevice (index, false)->getState()->isOpen(); }));
}

TEST_F (MidiDevices, aMessageMayCloseAndOpenItsOwnPort)
{
    const auto index = plugIn (true, u"Keys", u"a");
    Listener listener (manager);
    listener.onMessage = [&]
    {
        manager.closeInput (index);
        manager.openInput (index);
    };

    for (uintptr_t opening = 1; opening <= 3; ++opening)
    {
        const auto device = fake().find (0, true);
        EXPECT_TRUE (fake().sendLong (device, { 0xF0, 1, 2, 0xF7 }));
        EXPECT_TRUE (waitFor ([&] { return listener.count() == opening; }));
        EXPECT_NE (fake().find (0, true), device);
        EXPECT_EQ (fake().countBuffers(), 16u);
    }
    EXPECT_THAT (fake().takeCalls(), Contains ("reset"));
}

TEST_F (MidiDevices, anInputThatGoesAwayIsPending)
{
    const auto index = plugIn (true, u"Yoke", u"a");
    const auto device = fake().find (0, true);
    ASSERT_NE (device, 0u);
    Listener listener (manager);
    fake().send (device, MIM_DATA, note);
    fake().send (device, MIM_DATA, 0x12); // no message

    fake().devices[1].clear();
    fake().send (device, MIM_CLOSE, 0);
    EXPECT_TRUE (waitFor ([&] { return ! manager.getDevice (index, true)->getState()->isOpen(); }));
    EXPECT_THAT (listener.received, ElementsAre (Bytes{ 0x90, 60, 64 }, Bytes{ 0x80, 60, 64 }));
    EXPECT_TRUE (fake().takeCalls().empty()); // This device must not be reset.
}

TEST (WinInputRing, dropsTheOldest)
{
    WinInputRing ring;
    for (size_t i = 0; i < WinInputRing::capacity; ++i)
        ASSERT_TRUE (ring.push ({ MIM_DATA, i, 0 }, false).empty());
    EXPECT_EQ (ring.push ({ MIM_DATA, 5000, 0 }, true).size(), 1u);
    const auto dropped = ring.push ({ MIM_DATA, 5001, 0 }, false);
    ASSERT_EQ (dropped.size(), 16u);
    EXPECT_EQ (dropped.front().first, 1u);
    EXPECT_EQ (ring.pop()->first, 17u);

    uintptr_t last = 0;
    int count = 0;
    for (; const auto entry = ring.pop(); ++count)
        last = entry->first;
    EXPECT_EQ (last, 5001u);
    EXPECT_EQ (count, static_cast<int> (WinInputRing::capacity) - 16);
}

} // namespace Tr
