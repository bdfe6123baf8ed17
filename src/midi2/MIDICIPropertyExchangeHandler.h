#pragma once

#include "midi2/MIDI2DeviceInfo.h"
#include "midi2/PropertyRequests.h"

#include <vector>

namespace Tr
{

// Handles Property Exchange for one device. Sends its resources to peers that request them, stores those that
// peers set, and asks other devices which resources they have.
class MIDICIPropertyExchangeHandler : public PropertyRequests, private MIDICIPropertyExchangeData::Listener
{
public:
    class Listener // Called newest first. Not used yet.
    {
    public:
        virtual ~Listener() = default;

        virtual void peHandlerStarted (MIDICIPropertyExchangeHandler&) {}

        virtual void peHandlerStopped (MIDICIPropertyExchangeHandler&) {}

        virtual void peHandlerDestroyed (MIDICIPropertyExchangeHandler&) {}
    };

    MIDICIPropertyExchangeHandler (MIDI2Device& owner, MIDI2Factory& factoryOfDevice);
    ~MIDICIPropertyExchangeHandler() override;

    bool isEnabled() const override { return started; }

    void enable() override;
    void disable() override;
    bool handleMessage (const CIReader& message) override;
    void muidInvalidated (int muid, bool isOwn) override;
    void remoteDeviceDiscovered (MIDI2DeviceInfo& remote, bool isNew) override;

    // Returns null unless the device is active and the resource has a name.
    Request* requestGetProperty (int muid, const Tarv::BString& resource);

    Tarv::ListenerList<Listener> listeners;

private:
    CIIdentity::Category category() const override { return CIIdentity::propertyExchange; }

    bool hasData() const override;
    void timerDue (Tarv::BTimer* timer) override;

    void capabilitiesChanged (MIDICIPropertyExchangeData&) override { updateCategory(); }

    void propertiesChanged (MIDICIPropertyExchangeData&) override { updateCategory(); }

    void sendCapabilities (int muid, bool isReply);
    bool onCapabilities (const CIReader& message, MIDI2DeviceInfo& peer);
    void onGetProperty (const CIReader& message);
    void onSetProperty (const CIReader& message);
    void setProperty (Request& request);
    void onReply (const CIReader& message, MIDI2DeviceInfo& peer);
    void takeProperty (Request& request, MIDI2DeviceInfo& peer);
    void onNotify (const CIReader& message);
    Tarv::BVar buildResourceList() const;

    bool started = false;
    std::vector<int> capabilitiesWanted; // the MUIDs of devices that are asked soon
    Tarv::BTimer capabilitiesTimer;
};

} // namespace Tr
