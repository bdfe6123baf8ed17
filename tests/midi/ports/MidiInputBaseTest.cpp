#include "midi/ports/MidiInputBase.h"

#include "support/LogCapture.h"

#include <functional>
#include <gmock/gmock.h>
#include <thread>

using namespace Tr;
using testing::ElementsAre;

namespace
{

using Bytes = std::vector<uint8_t>;

class TestInput : public MidiInputBase
{
public:
    TestInput() : MidiInputBase (std::make_unique<MidiDeviceDescriptor> (nullptr, true, 0, "Keys"))
    {
        open();
    }

    ~TestInput() override { close(); }

    using MidiInputBase::deliver;

    int deliver (const Bytes& bytes) { return call (&MidiInputBase::deliver, bytes); }

    int inject (const Bytes& bytes) { return call (&MidiInputBase::inject, bytes); }

private:
    int call (int (MidiInputBase::*operation) (MIDIMessage&), const Bytes& bytes)
    {
        MIDIMessage message (bytes.data(), static_cast<int> (bytes.size()));
        return (this->*operation) (message);
    }

    bool openImpl (Tarv::BStringList*) override { return (handle = 1) != 0; }

    void closeImpl (int64_t) override {}
};

class Recorder : public MidiInputBase::DataListener
{
public:
    explicit Recorder (MidiInputBase& input) { input.dataListener = this; }

    void dataReceived (MidiInputBase&, MIDIMessage& message) override
    {
        messages.emplace_back (message.data, message.data + message.length);
        if (reaction)
            reaction (messages.back());
    }

    std::vector<Bytes> messages;
    std::function<void (const Bytes&)> reaction;
};

Bytes sysEx (size_t dataBytes)
{
    Bytes message{ 0xF0 };
    message.resize (1 + dataBytes, 0x11);
    message.push_back (0xF7);
    return message;
}

TEST (MidiInputBase, MakesMessagesOutOfBytes)
{
    struct Case
    {
        Bytes in;
        std::vector<Bytes> out;
    };

    const std::vector<Case> cases = {
        { { 0x90, 0x3C, 0x40, 0x3C, 0x00 }, { { 0x90, 0x3C, 0x40 }, { 0x90, 0x3C, 0x00 } } },
        { { 0xC1, 5, 6 }, { { 0xC1, 5 }, { 0xC1, 6 } } },
        { { 0x90, 0xF8, 0x3C, 0x40 }, { { 0xF8 }, { 0x90, 0x3C, 0x40 } } },
        { { 0x90, 0x3C, 0x40, 0xF6, 0x3E, 0x40 }, { { 0x90, 0x3C, 0x40 }, { 0xF6 }, { 0x90, 0x3E, 0x40 } } },
        { { 0xF0, 1, 2, 0xF8, 3, 0xF7 }, { { 0xF8 }, { 0xF0, 1, 2, 3, 0xF7 } } },
        { { 0x90, 0x3C, 0xF7 }, { { 0x90, 0x3C }, { 0xF7 } } },
        { { 0x90, 0x3C, 0xB0, 7, 1 }, { { 0x90, 0x3C }, { 0xB0, 7, 1 } } },
        { { 0xF2, 1, 2, 3, 0xF1, 5 }, { { 0xF2, 1, 2 }, { 3 }, { 0xF1, 5 } } },
        { { 0x90, 0x3C, 0x40, 0xF1, 5, 0x3C }, { { 0x90, 0x3C, 0x40 }, { 0xF1, 5 } } },
        { { 0xF0, 1, 0x90, 0x3C, 0x40 }, { { 0xF0, 1 }, { 0x90, 0x3C, 0x40 } } },
        { { 0xF4, 0xF9 }, { { 0xF4 }, { 0xF9 } } },
        { sysEx (2046), { sysEx (2046) } },
    };
    for (const auto& [in, out] : cases)
    {
        TestInput input;
        const Recorder recorder (input);
        input.deliver (in);
        EXPECT_EQ (recorder.messages, out);

        // It doesn't matter how the bytes were cut.
        TestInput bytewise;
        const Recorder fromBytes (bytewise);
        for (const auto byte : in)
            bytewise.deliver (Bytes{ byte });
        EXPECT_EQ (fromBytes.messages, out);
    }
}

TEST (MidiInputBase, CutsLongSysEx)
{
    for (const auto& [dataBytes, lengths] : { std::pair<size_t, std::vector<size_t>>{ 2047, { 2048, 1 } },
                                              { 3000, { 2048, 954 } },
                                              { 5000, { 2048, 2048, 906 } } })
    {
        TestInput input;
        const Recorder recorder (input);
        const auto whole = sysEx (dataBytes);
        EXPECT_EQ (input.deliver (whole), static_cast<int> (whole.size()));

        Bytes joined;
        std::vector<size_t> found;
        for (const auto& piece : recorder.messages)
        {
            found.push_back (piece.size());
            joined.insert (joined.end(), piece.begin(), piece.end());
        }
        EXPECT_EQ (found, lengths);
        EXPECT_EQ (joined, whole);
    }
}

TEST (MidiInputBase, InjectedMessagesDoNotMixWithReceivedOnes)
{
    TestInput input;
    const Recorder recorder (input);
    input.deliver ({ 0xF0, 1 });
    EXPECT_EQ (input.inject ({ 0x90, 0x3C, 0x40 }), 3);
    input.deliver ({ 2, 3 });
    input.inject ({ 0xF0, 9 });
    input.deliver ({ 4, 0xF7 });
    input.inject ({ 8, 0xF7 });
    EXPECT_THAT (recorder.messages, ElementsAre (Bytes{ 0x90, 0x3C, 0x40 }, Bytes{ 0xF0, 1, 2, 3, 4, 0xF7 },
                                                 Bytes{ 0xF0, 9, 8, 0xF7 }));
}

TEST (MidiInputBase, DropsUnwantedRealtimeBytes)
{
    TestInput input;
    const Recorder recorder (input);
    input.passClock = false;
    input.passActiveSensing = false;
    EXPECT_EQ (input.deliver ({ 0xF8 }), 0);
    input.deliver ({ 0xFE });
    input.deliver ({ 0x90, 0xFE, 0x3C, 0xF8, 0x40, 0xFA });
    EXPECT_THAT (recorder.messages, ElementsAre (Bytes{ 0x90, 0x3C, 0x40 }, Bytes{ 0xFA }));
}

TEST (MidiInputBase, StartsCleanAfterClosing)
{
    TestInput input;
    Recorder recorder (input);
    input.deliver ({ 0x90, 0x3C, 0x40, 0x3C });
    input.close();
    input.deliver ({ 0x41, 0xB0, 1, 2 });

    // Also when a message closes the port that delivers it.
    recorder.reaction = [&] (const Bytes&) { input.close(); };
    input.open();
    input.deliver ({ 0xB0, 3, 4, 5 });
    recorder.reaction = nullptr;
    input.deliver ({ 6, 0xFA });
    EXPECT_THAT (recorder.messages, ElementsAre (Bytes{ 0x90, 0x3C, 0x40 }, Bytes{ 0x41 },
                                                 Bytes{ 0xB0, 1, 2 }, Bytes{ 0xB0, 3, 4 }, Bytes{ 0xFA }));
}

TEST (MidiInputBase, ADeliveryFromInsideWaitsForTheCurrentMessage)
{
    TestInput input;
    Recorder recorder (input);
    recorder.reaction = [&] (const Bytes& message)
    {
        if (message[0] == 0x90)
        {
            EXPECT_EQ (input.deliver ({ 0xB0, 1, 2 }), 3);
        }
    };
    input.deliver ({ 0x90, 0x3C, 0x40, 0x80, 0x3C, 0x40 });
    EXPECT_THAT (recorder.messages,
                 ElementsAre (Bytes{ 0x90, 0x3C, 0x40 }, Bytes{ 0x80, 0x3C, 0x40 }, Bytes{ 0xB0, 1, 2 }));
}

TEST (MidiInputBase, EndlessFeedbackEndsWithAnError)
{
    for (const auto& message : { Bytes{ 0x90, 0x3C, 0x40 }, Bytes{ 0xFA } })
    {
        LogCapture log;
        TestInput input;
        Recorder recorder (input);
        recorder.reaction = [&] (const Bytes&) { input.deliver (message); };
        input.deliver (message);
        EXPECT_THAT (log.take(), ElementsAre ("1 Keys: recursive MIDI feedback (data lost)"));
        EXPECT_GT (recorder.messages.size(), 8000u);

        recorder.reaction = nullptr;
        recorder.messages.clear();
        input.deliver ({ 0x90, 1, 2 });
        EXPECT_EQ (recorder.messages.size(), 1u);
    }
}

TEST (MidiInputBase, NoByteOfFourThreadsIsLost)
{
    constexpr int threadCount = 4, perThread = 20000;
    TestInput input;

    struct Counter : MidiInputBase::DataListener
    {
        void dataReceived (MidiInputBase&, MIDIMessage& message) override
        {
            if (message.length == 1)
                ++clocks;
            else if (message.length == 3 && message.data[1] == next[message.data[0] & 15]++ % 128)
                ++notes;
        }

        std::atomic<int> clocks{ 0 };
        int notes = 0;
        int next[threadCount] = {};
    } counter;

    input.dataListener = &counter;
    std::vector<std::thread> threads;
    for (int number = 0; number < threadCount; ++number)
        threads.emplace_back (
            [&, number]
            {
                for (int i = 0; i < perThread; ++i)
                {
                    input.deliver (
                        { static_cast<uint8_t> (0x90 | number), static_cast<uint8_t> (i % 128), 64 });
                    input.deliver ({ 0xF8 });
                }
            });
    for (auto& thread : threads)
        thread.join();
    EXPECT_EQ (counter.notes, threadCount * perThread);
    EXPECT_EQ (counter.clocks, threadCount * perThread);
}

} // namespace
