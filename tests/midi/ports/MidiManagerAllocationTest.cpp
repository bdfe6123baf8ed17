// ctest: alone address-only
#include "midi/ports/ManagerFixture.h"

#include <cstdlib>
#include <new>

using namespace Tr;

namespace
{

thread_local int allocations = 0;

}

// Not inlined, because the compiler would complain about free() for memory from `new`.
[[gnu::noinline]] void* operator new (size_t size)
{
    ++allocations;
    if (auto* memory = std::malloc (size))
        return memory;
    throw std::bad_alloc();
}

[[gnu::noinline]] void operator delete (void* memory) noexcept
{
    std::free (memory);
}

[[gnu::noinline]] void operator delete (void* memory, size_t) noexcept
{
    std::free (memory);
}

TEST_F (ManagerFixture, AShortMessageAllocatesNothing)
{
    manager.setStopped (false);
    plug (true, "Keys");
    plug (false, "Synth");
    plug (false, "Organ");
    connect (in ("Keys"), out ("Synth"));
    connect (in ("Keys"), out ("Organ"));

    struct : MIDIMessageListener
    {
        void receive (MIDIAlias*, MIDIMessage&, bool&) override {}
    } listener;

    manager.addMessageListener (&listener);
    manager.addOutputListener (&listener);
    int sent = 0;
    family.onSend = [&] (const MIDIMessage&) { ++sent; };
    auto input = std::static_pointer_cast<MidiInputBase> (family.find (true, "Keys"));
    const Bytes note{ 0x90, 60, 100 };
    input->deliver (note.data(), 3, 0); // the outputs store the player now
    sent = 0;

    const auto before = allocations;
    for (int i = 0; i < 100; ++i)
    {
        input->deliver (note.data(), 3, 0);
    }
    EXPECT_EQ (allocations, before);
    EXPECT_EQ (sent, 200);
}
