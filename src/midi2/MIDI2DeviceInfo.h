#pragma once

#include "foundation/ListenerList.h"
#include "midi2/CIMessage.h"
#include "midi2/MIDICIProfileList.h"
#include "midi2/MIDICIPropertyExchangeData.h"

#include <cstdint>

namespace Tr
{

class MIDIAlias;

// What is known of one MIDI-CI device: of this system, or a remote one that was heard. Belongs to the work of
// MIDI2Factory.
class MIDI2DeviceInfo
{
public:
    class Listener // Called newest first. Nothing calls this yet.
    {
    public:
        virtual ~Listener() = default;

        virtual void infoDestroyed (MIDI2DeviceInfo&) {}

        virtual void identityChanged (MIDI2DeviceInfo&) {}

        virtual void muidChanged (MIDI2DeviceInfo&) {}
    };

    explicit MIDI2DeviceInfo (bool isOfThisSystem);
    ~MIDI2DeviceInfo();

    MIDI2DeviceInfo (const MIDI2DeviceInfo&) = delete;
    MIDI2DeviceInfo& operator= (const MIDI2DeviceInfo&) = delete;

    int getMUID() const { return muid; }

    void setMUID (int next);

    const CIIdentity& getIdentity() const { return identity; }

    // That of an own device goes into its property data too.
    void setIdentity (const CIIdentity& next);

    // The property data is changing because of the identity, so it has no news for it.
    bool isWritingIdentity() const { return isWriting; }

    const bool isOwn;
    MIDICIProfileList profiles;
    MIDICIPropertyExchangeData properties;

    MIDIAlias* port = nullptr;      // where a remote device was last heard
    MIDIAlias* replyPort = nullptr; // the way back
    int64_t lastSeen = 0;           // by ciTime, as that of its last message
    int version = 1;                // of MIDI-CI
    bool hasReplied = false;        // to a Discovery

    Tarv::ListenerList<Listener> listeners;

private:
    int muid = 0;
    CIIdentity identity;
    bool isWriting = false;
};

} // namespace Tr
