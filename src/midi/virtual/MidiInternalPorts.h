#pragma once

#include "midi/ports/MidiInputBase.h"
#include "midi/ports/MidiOutputBase.h"
#include "midi/virtual/MidiInternalPortDescriptors.h"

#include <cstdint>
#include <deque>
#include <mutex>

namespace Tr
{

// Open while somebody offers a port of its name; see MidiInternalInPorts.
class MidiInternalInput : public MidiInputBase
{
public:
    using MidiInputBase::MidiInputBase;
    ~MidiInternalInput() override;

private:
    bool openImpl (Tarv::BStringList* messages) override;
    void closeImpl (int64_t oldHandle) override;
};

// Hands each message to the target of its descriptor. What is sent meanwhile, by another thread or by the
// target itself, waits until that is done.
class MidiInternalOutput : public MidiOutputBase
{
public:
    using MidiOutputBase::MidiOutputBase;
    ~MidiInternalOutput() override;

    bool send (const MIDIMessage& message) override;

private:
    bool openImpl (Tarv::BStringList* messages) override;
    void closeImpl (int64_t oldHandle) override;

    std::mutex queueLock; // never held while the target is called
    bool isBusy = false;  // Some call hands over messages, and takes the queue before it ends.
    std::deque<MIDIMessage> queue;
};

} // namespace Tr
