#pragma once

#include "foundation/ListenerList.h"

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <vector>

namespace Tr
{

// Names a profile, with the five bytes that travel. A standard one begins with 7E; its last byte, the level,
// makes no difference.
struct MIDICIProfileId
{
    std::array<uint8_t, 5> bytes{};

    bool isUsable() const { return (bytes[0] | bytes[1] | bytes[2]) != 0; }

    std::strong_ordering operator<=> (const MIDICIProfileId& other) const;

    bool operator== (const MIDICIProfileId& other) const { return (*this <=> other) == 0; }
};

// One profile of one device: on which channels it exists, and on which it is on. A channel is 0 to 15, or 127
// for the whole port; any other does nothing.
class MIDICIProfileState
{
public:
    static constexpr int wholePort = 0x7F;

    // Called newest first. `notify` is what the one who made the change said: whether others are to be told.
    class Listener
    {
    public:
        virtual ~Listener() = default;

        virtual void enabledChanging (MIDICIProfileState&, int /*channel*/, bool& /*enable*/) {}

        virtual void enabledChanged (MIDICIProfileState&, int /*channel*/, bool /*notify*/) {}

        virtual void presenceChanged (MIDICIProfileState&, int /*channel*/, bool /*notify*/) {}

        virtual void dataChanged (MIDICIProfileState&) {}

        virtual void stateDestroyed (MIDICIProfileState&) {} // Nothing calls this yet.
    };

    explicit MIDICIProfileState (const MIDICIProfileId& idOfProfile = {}) : id (idOfProfile) {}

    ~MIDICIProfileState();

    MIDICIProfileState (const MIDICIProfileState&) = delete;
    MIDICIProfileState& operator= (const MIDICIProfileState&) = delete;

    bool isPresentOn (int channel) const { return (present & maskOf (channel)) != 0; }

    bool isEnabledOn (int channel) const { return (enabled & maskOf (channel)) != 0; }

    // True when something changed.
    bool setPresent (int channel, bool on, bool notify);
    bool setEnabled (int channel, bool on,
                     bool notify); // only of a profile that is there, or on the whole port

    void setData (std::vector<uint8_t> next);

    const std::vector<uint8_t>& getData() const { return data; }

    static uint32_t maskOf (int channel); // 0 for a channel that is none

    const MIDICIProfileId id;
    std::optional<int64_t> lastReport; // by ciTime, when a reply last named it
    Tarv::ListenerList<Listener> listeners;

private:
    uint32_t present = 0, enabled = 0; // by maskOf
    std::vector<uint8_t> data;
};

// The profiles of one device. Belongs to the work of MIDI2Factory.
class MIDICIProfileList : private MIDICIProfileState::Listener
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;

        virtual void profileAdded (MIDICIProfileList&, MIDICIProfileState&) {}

        virtual void profileRemoved (MIDICIProfileList&, MIDICIProfileState&) {}

        // Nothing calls this yet.
        virtual void profileEnabledChanging (MIDICIProfileList&, MIDICIProfileState&, int /*channel*/,
                                             bool& /*enable*/)
        {
        }

        virtual void profileEnabledChanged (MIDICIProfileList&, MIDICIProfileState&, int /*channel*/,
                                            bool /*notify*/)
        {
        }

        virtual void profilePresenceChanged (MIDICIProfileList&, MIDICIProfileState&, int /*channel*/,
                                             bool /*notify*/)
        {
        }

        virtual void profileDataChanged (MIDICIProfileList&, MIDICIProfileState&) {}
    };

    using Profiles = std::map<MIDICIProfileId, std::unique_ptr<MIDICIProfileState>>;

    const Profiles& getProfiles() const { return profiles; }

    MIDICIProfileState* find (const MIDICIProfileId& id) const; // null when it isn't there

    // Makes it when it isn't there.
    MIDICIProfileState& setProfile (int channel, bool on, const MIDICIProfileId& id);
    bool removeProfile (const MIDICIProfileId& id);

    // Of its device.
    int muid = 0;
    bool isOwn = false;

    Tarv::ListenerList<Listener> listeners;
    static Tarv::ListenerList<Listener>& listenersOfAll(); // called after the above

private:
    template <typename Call>
    void tell (Call&& call);

    void enabledChanging (MIDICIProfileState& state, int channel, bool& enable) override;
    void enabledChanged (MIDICIProfileState& state, int channel, bool notify) override;
    void presenceChanged (MIDICIProfileState& state, int channel, bool notify) override;
    void dataChanged (MIDICIProfileState& state) override;

    Profiles profiles;
};

} // namespace Tr
