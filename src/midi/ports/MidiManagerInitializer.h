#pragma once

namespace Tr
{

// Joins a port family to the MIDI manager and follows the manager's life. Handed to
// MidiManager::registerInitializer, which doesn't own it. The newest is called first.
class MidiManagerInitializer
{
public:
    MidiManagerInitializer() = default;
    virtual ~MidiManagerInitializer(); // leaves the registry
    MidiManagerInitializer (const MidiManagerInitializer&) = delete;
    MidiManagerInitializer& operator= (const MidiManagerInitializer&) = delete;

    virtual void onManagerCreated() {} // Nothing calls this yet.

    virtual void onManagerReady() {} // the place for MidiManager::addFactory

    virtual void onBeforeStart() {} // Nothing calls this yet.

    virtual void onStart() {} // no longer stopped, but the ports are not yet listed

    virtual void onStarted() {}

    virtual void onStopped() {} // Nothing calls this yet.

    virtual void onShutdown() {} // the manager is being deleted
};

} // namespace Tr
