#pragma once

#include "midi2/CIMessage.h"

namespace Tr
{

class MIDI2Device;
class MIDI2DeviceInfo;

// A part of MIDI-CI that a device can take part in. Belongs to the work of MIDI2Factory, like its device.
class MIDICIHandlerBase
{
public:
    explicit MIDICIHandlerBase (MIDI2Device& owner) : device (owner) {}

    virtual ~MIDICIHandlerBase() = default;

    MIDICIHandlerBase (const MIDICIHandlerBase&) = delete;
    MIDICIHandlerBase& operator= (const MIDICIHandlerBase&) = delete;

    virtual bool isEnabled() const = 0;

    // When the device starts and stops.
    virtual void enable() = 0;
    virtual void disable() = 0;

    // True when it took the message. When nobody does, the sender gets a NAK.
    virtual bool handleMessage (const CIReader& message) = 0;

    // A remote device has given up its MUID, or this device its own.
    virtual void muidInvalidated (int /*muid*/, bool /*isOwn*/) {}

    // Only with `initiatesOnDiscovery`. Nothing calls this yet.
    virtual void remoteDeviceDiscovered (MIDI2DeviceInfo& remote, bool isNew) = 0;

    // Whether the device says that it has this part: never changed, while the part is enabled, or while it is
    // enabled and has something to offer.
    enum CategoryMode
    {
        manual,
        whenStarted,
        whenStartedAndHasData
    };

    CategoryMode categoryMode = manual;

    void updateCategory();

    bool initiatesOnDiscovery = false; // Nothing switches it on yet.

protected:
    virtual CIIdentity::Category category() const = 0;
    virtual bool hasData() const = 0;

    MIDI2Device& device;
};

} // namespace Tr
