#pragma once

#include "midi2/CIMessage.h"

namespace Tr
{

class MIDI2Device;
class MIDI2DeviceInfo;

// Handles one part of MIDI-CI for a device. Use it inside the work of MIDI2Factory.
class MIDICIHandlerBase
{
public:
    explicit MIDICIHandlerBase (MIDI2Device& owner) : device (owner) {}

    virtual ~MIDICIHandlerBase() = default;

    MIDICIHandlerBase (const MIDICIHandlerBase&) = delete;
    MIDICIHandlerBase& operator= (const MIDICIHandlerBase&) = delete;

    virtual bool isEnabled() const = 0;

    // Called when the device starts and stops.
    virtual void enable() = 0;
    virtual void disable() = 0;

    // Returns whether it has handled the message. If no handler has, the sender gets a NAK.
    virtual bool handleMessage (const CIReader& message) = 0;

    // Called when a MUID is no longer valid: that of a remote device, or that of this device (`isOwn`).
    virtual void muidInvalidated (int /*muid*/, bool /*isOwn*/) {}

    // Called only with `initiatesOnDiscovery`. Not used yet.
    virtual void remoteDeviceDiscovered (MIDI2DeviceInfo& remote, bool isNew) = 0;

    // When the device announces that it offers this part of MIDI-CI. `manual`: updateCategory() changes
    // nothing.
    enum CategoryMode
    {
        manual,
        whenStarted,
        whenStartedAndHasData
    };

    CategoryMode categoryMode = manual;

    void updateCategory();

    bool initiatesOnDiscovery = false; // Not used yet.

protected:
    virtual CIIdentity::Category category() const = 0;
    virtual bool hasData() const = 0;

    MIDI2Device& device;
};

} // namespace Tr
