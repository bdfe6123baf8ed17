#pragma once

#include "foundation/BOwnedList.h"
#include "foundation/BString.h"
#include "foundation/BStringList.h"
#include "midi/ports/MidiDeviceFactory.h"
#include "midi/routing/MIDIRoute.h"
#include "midi/virtual/RecentPortNames.h"
#include "midi/virtual/ZMIDIPortInfo.h"

#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

namespace Tr
{

// The virtual MIDI ports, which every other program on the computer can play to and listen to. Adds,
// removes and lists them, and makes the port objects through which this program opens them.
//
// A port has an IN side, which other programs read and we write to (our output), and an OUT side, which
// they write to and we read from (our input). Names are those of the bus; `makePortName` turns one into
// what the MIDI manager shows. Names that are too long for the bus are cut, everywhere the same way.
//
// Any thread may call everything, without a lock of its own that a port or a listener may need.
class ZMIDIFactory : public MidiDeviceFactory, public MIDIRoute::Blocker
{
public:
    static ZMIDIFactory* instance();
    static ZMIDIFactory* getExisting();
    ZMIDIFactory();
    ~ZMIDIFactory() override;

    static bool isLibraryAvailable();
    static bool isBusAvailable(); // Asked once in a run.

    // Without a name, as it is until the application master sets one, there are no ports.
    void setBusName (const Tarv::BString& name);
    Tarv::BString getBusName() const;

    static Tarv::BString makePortName (bool isInput, const Tarv::BString& name);
    static Tarv::BString addDirectionSuffix (bool isInput, const Tarv::BString& name);

    // Adds the sides that are missing. True when all that have a name are there afterwards. `newPort` gets
    // the number of a port that was added with all of them, else 0.
    bool addPort (const Tarv::BString& inName, const Tarv::BString& outName, bool reportErrors,
                  uint32_t* newPort = nullptr);

    bool addPortPair (const Tarv::BString& name, bool reportErrors)
    {
        return addPort (name, name, reportErrors);
    }

    // What this program has open of the port is closed first. True when a port was removed; by name that
    // may be two, one for each side.
    bool removePort (int index);
    bool removePortByName (const Tarv::BString& name);
    bool removePortRecord (const ZMIDI_PORT& port);
    bool removePortByNumber (uint32_t number); // numbers are never used again

    // Leaves nothing on the bus but so many ports "NAME 1", "NAME 2" and so on. Waits `settleTime` after
    // removals.
    bool setPortCount (const Tarv::BString& baseName, int wanted);

    // The port with exactly these sides. Both give -1 or nothing when there is none.
    int findPortIndex (const Tarv::BString& inName, const Tarv::BString& outName) const;
    Tarv::BString getPortName (int index) const;
    bool hasPortName (const Tarv::BString& name) const; // on both sides of one port

    // One element in both lists for each port; the name of a missing side is empty.
    void getPortPairNames (Tarv::BStringList& inputNames, Tarv::BStringList& outputNames);

    // Ports of a bus whose name begins with the filter, or equals it when it ends in a digit, sorted by age.
    // The count is that of the sides, halved above 1.
    int listBusPorts (Tarv::BOwnedList<ZMIDIPortInfo*>* list, const Tarv::BString& bus,
                      const Tarv::BString& filter) const;

    int count (bool isInput) override; // of all ports of the bus: it only serves to notice changes
    int32_t typeCode() const override;
    Tarv::BString typeName (bool isInput) const override;
    // Also names that the system may list although the port is new or gone.
    void nativeNames (bool isInput, Tarv::BStringList& list) override;
    std::unique_ptr<MidiDeviceBase> createPort (const MidiDeviceDescriptor& descriptor) override;

    // For the ports: opens the side of the bus that the descriptor names, wherever it stands now. 0 when that
    // fails. The reason goes to `messages`, if any; a port that is being removed fails without one.
    ZMIDI_HANDLE connect (const MidiDeviceDescriptor& descriptor, ZMIDI_CALLBACK callback, void* context,
                          Tarv::BStringList* messages);

    int settleTime = 500; // ms

private:
    using BusPorts = std::vector<ZMIDIPortInfo>;

    void enumerate (bool isInput, Descriptors& list) override;
    std::unique_ptr<MidiDeviceDescriptor> describe (bool isInput, const ZMIDIPortInfo& info) const;

    BusPorts readBus (const Tarv::BString& bus) const;
    bool addToBus (const Tarv::BString& inName, const Tarv::BString& outName, Tarv::BString& error);
    void closeOwnPort (bool isInput, const Tarv::BString& name);
    bool removePorts (const BusPorts& ports);
    void expireNames();
    void askForRefresh();

    // One look at the bus, or one look and the change that follows from it, is one step. No callback takes it
    // while it is awaited, since the bus calls nobody under it.
    mutable std::recursive_mutex busLock;

    mutable std::mutex namesLock; // guards what follows
    Tarv::BString busName;
    RecentPortNames recentNames;
};

} // namespace Tr
