#pragma once

namespace Tr
{

// Adds a port family to the MIDI manager, and is called when the manager is created, started, stopped or
// deleted. Register it with MidiManager::registerInitializer, which doesn't own it. The newest is called
// first.
class MidiManagerInitializer
{
public:
    MidiManagerInitializer() = default;
    virtual ~MidiManagerInitializer(); // leaves the registry
    MidiManagerInitializer (const MidiManagerInitializer&) = delete;
    MidiManagerInitializer& operator= (const MidiManagerInitializer&) = delete;

    virtual void onManagerCreated() {} // Not used yet.

    virtual void onManagerReady() {} // call MidiManager::addFactory here

    virtual void onBeforeStart() {} // Not used yet.

    virtual void onStart() {} // the manager is no longer stopped, but the ports aren't listed yet

    virtual void onStarted() {}

    virtual void onStopped() {} // Not used yet.

    virtual void onShutdown() {} // the manager is being deleted
};

} // namespace Tr
