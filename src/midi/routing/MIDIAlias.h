#pragma once

#include "foundation/BString.h"
#include "platform/lock.h"

#include <atomic>
#include <cstdint>
#include <vector>

namespace Tarv
{
class BIniSection;
class BVar;
class BXmlElement;
class ErrorMessageCallback;
} // namespace Tarv

namespace Tr
{

class MIDIDeviceRequester;
class MidiManagerDev;

// A name for a MIDI port of one direction that stays when the port goes, changes its name or is replaced
// by another. Its device is the display name of the port that it stands for, or empty.
//
// Three can say what it stands for, and each keeps his word beside those of the others: a port that has the
// name of the alias counts while it is plugged in, else the open project, else the user.
//
// Aliases belong to the alias manager and live as long as it does. Any thread may read them; the names
// are changed through the alias manager, which tells its listeners.
class MIDIAlias
{
public:
    enum Direction
    {
        invalid = 0,
        input = 1,
        output = 2
    };

    enum Flag : uint32_t
    {
        automatic = 0x01,          // One of the automatic aliases of a port family: never saved.
        directPort = 0x02,         // Its own port is there.
        noPersistentDevice = 0x04, // It has no device on purpose.
        internal = 0x08,           // Never reported as unassigned.
        dismissed = 0x20,          // The user has sent its device away: nobody misses it until it is back.
        addedPending = 0x40,       // Listeners have yet to hear that it was added.
        changedPending = 0x100,    // Listeners have yet to hear that it changed.
        passMark = 0x400000        // Used while a port family updates its automatic aliases.
    };

    // How a device is written that the user does not want to be asked for.
    static constexpr const char* noPersistentDeviceText = "(none persistent)";

    MIDIAlias (const Tarv::BString& name, int direction);

    // An element with the attributes Name, Type and Device. Without a usable name or type the alias is
    // invalid.
    explicit MIDIAlias (const Tarv::BXmlElement& element);

    // An object with the members name, input, dev and dontQuery. Errors go to the callback, if any.
    MIDIAlias (const Tarv::BVar& value, Tarv::ErrorMessageCallback* errors);

    MIDIAlias (const MIDIAlias&) = delete;
    MIDIAlias& operator= (const MIDIAlias&) = delete;

    int getDirection() const { return direction.load(); }

    bool isInput() const { return getDirection() == input; }

    bool isValid() const { return getDirection() != invalid; }

    Tarv::BString getName() const;
    Tarv::BString getDevice() const; // of the word that counts

    // What the user has said: a device, "(none persistent)", or nothing.
    Tarv::BString getChoice() const;

    // The open project whose word the user has replaced.
    Tarv::BString getOverruledProject() const;

    // The name of the port it stands for: the device, or its own name when it has none.
    Tarv::BString getPortName() const;

    uint32_t getFlags() const { return flags.load(); }

    bool hasFlag (uint32_t bits) const { return (getFlags() & bits) != 0; }

    void setFlag (uint32_t bits, bool on);

    void setFlags (uint32_t word) { flags.store (word); }

    // These tell nobody: use MIDIAliasManager::assign and its like.
    void setDirection (int newDirection) { direction.store (newDirection); }

    void setName (const Tarv::BString& name);

    // The words of the three. These return whether it is another word than before. An empty one says nothing,
    // and so does the alias's own name as the word of a project or the user.
    bool setOwnPort (const Tarv::BString& displayName);
    bool setDevice (const Tarv::BString& name);

    // The device has another name now: in the word that counts.
    bool followDevice (const Tarv::BString& name);

    // The project is named by its file. What it lends ends with it, or when the user overrules it, be it in
    // an earlier run of the program: then it can't lend it again.
    bool lendDevice (const Tarv::BString& name, const Tarv::BString& project);
    bool overruleLoan();
    void restoreOverruling (const Tarv::BString& project);
    bool endLoan();

    // While an alias has active requesters its port is kept open. Passive ones only mark it as in use.
    // A requester is in each list once; the result tells whether the list changed. Call without a lock:
    // the first and the last requester make the port open or close at once.
    bool addRequester (MIDIDeviceRequester* requester);
    bool removeRequester (MIDIDeviceRequester* requester);
    bool addPassiveRequester (MIDIDeviceRequester* requester);
    bool removePassiveRequester (MIDIDeviceRequester* requester);
    bool hasRequester (const MIDIDeviceRequester* requester) const;
    int countRequesters() const;
    int countPassiveRequesters() const;

    // Same direction and same name, where "Port 01" and "Port 1" are the same.
    bool equals (const MIDIAlias& other) const;

    // Whether the other alias, of the other direction, stands for the same device.
    bool matches (const MIDIAlias& other) const;

    // The direct alias of the port that this one stands for; null without a device.
    MIDIAlias* resolve();

    // Both write nothing and return false for an invalid alias.
    bool writeDefinition (Tarv::BXmlElement& parent, const char* tag) const;
    bool toJSON (Tarv::BVar& value) const;

    // The keys Name<n> and Device<n> of the settings section of aliases.
    void readLegacy (const Tarv::BIniSection& section, int number);
    void writeLegacy (Tarv::BIniSection& section, int number) const;

    Tarv::BString toString() const; // IN  "Keys"
    Tarv::BString describe() const; // MIDIAlias IN  "Keys" --> "USB Keys"

    // Set by the MIDI manager: the port entry that has this alias, its index in the table of the
    // direction and the type code of its family; null, -1 and 0 while there is none.
    MidiManagerDev* getPort() const { return port.load(); }

    int getPortIndex() const { return portIndex.load(); }

    int32_t getFamilyCode() const { return familyCode.load(); }

    void bindToPort (MidiManagerDev* entry, int index, int32_t family);

private:
    using Requesters = std::vector<MIDIDeviceRequester*>;

    bool changeRequests (Requesters MIDIAlias::* list, MIDIDeviceRequester* requester, bool add);
    Tarv::BString toWord (const Tarv::BString& text) const REQUIRES (lock);
    bool setWord (Tarv::BString& word, const Tarv::BString& next) REQUIRES (lock);

    std::atomic<int> direction;
    std::atomic<uint32_t> flags{ 0 };

    std::atomic<MidiManagerDev*> port{ nullptr };
    std::atomic<int> portIndex{ -1 };
    std::atomic<int32_t> familyCode{ 0 };

    mutable Mutex lock;
    Tarv::BString name GUARDED_BY (lock);
    Tarv::BString ownPort GUARDED_BY (lock);
    Tarv::BString lent GUARDED_BY (lock);
    Tarv::BString lender GUARDED_BY (lock); // stays when the user has overruled it
    Tarv::BString choice GUARDED_BY (lock);
    Tarv::BString device GUARDED_BY (lock); // what follows from these
    Requesters requesters GUARDED_BY (lock);
    Requesters passiveRequesters GUARDED_BY (lock);
};

} // namespace Tr
