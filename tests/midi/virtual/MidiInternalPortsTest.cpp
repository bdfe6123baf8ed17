#include "midi/virtual/MidiInternalPorts.h"

#include "support/EventQueue.h"

#include <gtest/gtest.h>
#include <thread>
#include <vector>

namespace Tr
{

// Four threads send messages, and the target sends one more from inside each call. Every message arrives, one
// at a time.
TEST (InternalOutput, handsOverOneMessageAfterAnother)
{
    struct Target : MidiInternalOutPortDescriptor::Target
    {
        void receive (const MidiInternalOutPortDescriptor&, MIDIMessage& message) override
        {
            EXPECT_FALSE (isInside);
            isInside = true;
            ASSERT_EQ (message.length, 3);
            EXPECT_EQ (message.data[1], message.data[2]);
            const uint8_t answer[] = { 0x80, message.data[1], message.data[2] };
            if (message.data[0] == 0x90)
            {
                EXPECT_TRUE (output->send (MIDIMessage (answer, 3)));
            }
            isInside = false;
            if (++count == 4 * 128 * 2)
                events.add ("all");
        }

        MidiOutputBase* output = nullptr;
        bool isInside = false;
        int count = 0;
        support::EventQueue events;
    } target;

    MidiInternalOutPortDescriptor descriptor (nullptr, false, 0, "Port");
    descriptor.target = &target;
    MidiInternalOutput output (descriptor.clone());
    target.output = &output;
    const uint8_t first[] = { 0x90, 0, 0 };
    EXPECT_FALSE (output.send (MIDIMessage (first, 3)));
    ASSERT_TRUE (output.open());

    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back (
            [&]
            {
                for (uint8_t key = 0; key < 128; ++key)
                {
                    const uint8_t note[] = { 0x90, key, key };
                    EXPECT_TRUE (output.send (MIDIMessage (note, 3)));
                }
            });
    for (auto& thread : threads)
        thread.join();
    EXPECT_EQ (target.events.next(), "all");
}

} // namespace Tr
