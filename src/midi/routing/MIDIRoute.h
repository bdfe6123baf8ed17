#pragma once

#include "foundation/BString.h"
#include "midi/ports/MIDIDeviceRequester.h"
#include "midi/routing/MidiLock.h"
#include "midi/routing/ReturnLoad.h"

#include <atomic>
#include <cstdint>
#include <vector>

namespace Tarv
{
class BVar;
class BXmlElement;
class ErrorMessageCallback;
} // namespace Tarv

namespace Tr
{

class MIDIAlias;

// Sends the MIDI of one port to another. An input passes on the MIDI that it receives, and an output the MIDI
// that is sent to it. The ports are given by their aliases. Create a route and hand it to MIDIRouter::add.
// While it is in use, it requests both ports.
//
// The router keeps a removed route, marked as deleted, and uses it again for the same two aliases. So a
// pointer to a route in the router stays valid as long as the router exists. Any thread may read and change
// it.
class MIDIRoute : public MIDIDeviceRequester
{
public:
    enum Flag : uint32_t
    {
        feedback = 0x01, // closes a loop and carries nothing; set by the router
        hidden = 0x02,
        nonPersistent = 0x04,
        nonPersistentUnlessDisabled = 0x08,
        disabled = 0x10,
        added = 0x20, // the router has it
        deleted = 0x40,
        resting = 0x80 // carries nothing until the user switches it off and on; see ReturnLoad
    };

    // Base of objects that create routes which the user must not delete. Its destructor releases all its
    // routes.
    class Blocker
    {
    public:
        Blocker() = default;
        virtual ~Blocker();
        Blocker (const Blocker&) = delete;
        Blocker& operator= (const Blocker&) = delete;
    };

    MIDIRoute() = default;
    MIDIRoute (MIDIAlias* from, MIDIAlias* to);
    MIDIRoute (const Tarv::BString& inputName, const Tarv::BString& outputName);
    MIDIRoute (const Tarv::BVar& value, Tarv::ErrorMessageCallback* errors, const Tarv::BString& lender = {});
    MIDIRoute (const Tarv::BXmlElement& element, const Tarv::BString& lender);
    ~MIDIRoute() override;

    MIDIAlias* getFrom() const { return from.load(); }

    MIDIAlias* getTo() const { return to.load(); }

    int getIndex() const { return index.load(); } // -1 while the router doesn't have it

    uint32_t getFlags() const { return flags.load(); }

    bool hasFlag (uint32_t bits) const { return (getFlags() & bits) != 0; }

    // Whether the route carries messages.
    bool isEligible() const
    {
        return getFrom() != nullptr && getTo() != nullptr
               && ! hasFlag (feedback | disabled | deleted | resting);
    }

    void setFlags (uint32_t word);
    void setFlag (uint32_t bits, bool on);

    // Used only if the route leads back to the peer that it comes from.
    ReturnLoad returnLoad;

    void rest(); // sets the flag `resting` if `returnLoad` is too much

    // Begins the id of each alert about a resting route.
    static constexpr const char* feedbackAlert = "MIDIRouter.feedback.";

    // Returns false, and changes nothing, if the route is deleted already or has a blocker.
    bool remove();

    // These return false if the blocker was there already, or wasn't there.
    bool addBlocker (Blocker* blocker);
    bool removeBlocker (Blocker* blocker);
    int countBlockers() const;

    // Requests the ports of both aliases, or withdraws the requests, as the flags say.
    void updateAliasRequests();

    Tarv::BString toString (bool verbose = false) const;

    // Returns false, and writes nothing, if the route isn't to be stored.
    bool toJSON (Tarv::BVar& value) const;

private:
    friend class MIDIRouter;

    void setAliases (MIDIAlias* newFrom, MIDIAlias* newTo);
    void wakeUp() REQUIRES (MidiLock::shared);
    Tarv::BString getAlertId() const;
    void log (const char* event, const char* suffix = "") const;

    std::atomic<MIDIAlias*> from{ nullptr };
    std::atomic<MIDIAlias*> to{ nullptr };
    std::atomic<int> index{ -1 };
    std::atomic<uint32_t> flags{ 0 };
    std::vector<Blocker*> blockers GUARDED_BY (MidiLock::shared);
};

} // namespace Tr
