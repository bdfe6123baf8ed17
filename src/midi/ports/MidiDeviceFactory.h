#pragma once

#include "foundation/AutoDelete.h"
#include "foundation/BOwnedList.h"
#include "foundation/BString.h"
#include "foundation/BStringList.h"
#include "midi/ports/AutoAliases.h"
#include "midi/ports/MidiDeviceDescriptor.h"
#include "midi/ports/PortNumbers.h"
#include "platform/lock.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

namespace Tr
{

class MidiDeviceBase;

// A family of MIDI ports: lists them and makes port objects for them. It joins the MIDI manager with
// MidiManager::addFactory and leaves it when it is deleted.
//
// The manager calls a family with its own lock held, so a family calls the manager only without `lock`.
class MidiDeviceFactory : public Tarv::AutoDelete
{
public:
    // Implemented by the MIDI manager; the ports call it.
    class Listener
    {
    public:
        virtual ~Listener() = default;
        virtual void portAlert (MidiDeviceBase& port, const Tarv::BString& text) = 0;
        virtual void opened (MidiDeviceBase& port) = 0;
        virtual void openFailed (MidiDeviceBase& port, const Tarv::BString& errorText) = 0;
        virtual void closed (MidiDeviceBase& port) = 0;
        virtual void unexpectedlyClosed (MidiDeviceBase& port) = 0;

        virtual void returned (MidiDeviceBase&) {} // see MidiDeviceBase::reportReturn
    };

    using Descriptors = Tarv::BOwnedList<MidiDeviceDescriptor*>;

    MidiDeviceFactory() = default;
    ~MidiDeviceFactory() override;

    virtual int32_t typeCode() const = 0; // see TypeCodes.h; stored in settings
    virtual Tarv::BString typeName (bool isInput) const = 0;
    virtual Tarv::BString familyName() const; // the name of the inputs without " Input" or " IN"

    // The ports as of the last change, sorted by name. The lists are replaced; the descriptors are copies.
    virtual int count (bool isInput);
    virtual void displayNames (bool isInput, Tarv::BStringList& list);
    virtual void descriptors (bool isInput, Descriptors& list);

    // The name of the port that was called so while another program had the device. Empty when there is none.
    virtual Tarv::BString findByFormerName (bool, const Tarv::BString&) { return {}; }

    // See PortNumbers.
    std::vector<PortNumbers::Known> listSharedNames (bool isInput);
    void restoreNumbers (bool isInput, const std::vector<PortNumbers::Known>&);

    // A new port, closed; null when the family can't make one for this descriptor.
    virtual std::unique_ptr<MidiDeviceBase> createPort (const MidiDeviceDescriptor& descriptor) = 0;

    // The manager takes over the ports at its next refresh, although their number may be the same.
    virtual void markChanged() { changed.store (true); }

    bool hasChanged() const { return changed.load(); }

    bool takeChanged() { return changed.exchange (false); }

    // The ports are others now: the next question enumerates them, and only then. Ask the manager for a
    // refresh after it (MidiManager::scheduleRefresh).
    void portsChanged();

    // Automatic aliases: see AutoAliases. The manager calls the last one after it took over the ports.
    void setAutoAliasPrefix (const Tarv::BString& prefix);

    void enableAutoAliases (bool numberSeparately) { switchAutoAliases (true, numberSeparately); }

    void disableAutoAliases() { switchAutoAliases (false, false); }

    void updateAutoAliases (const Descriptors& inputPorts, const Descriptors& outputPorts);

    std::atomic<Listener*> listener{ nullptr }; // set by the manager

protected:
    // Replaces the list by new descriptors of the ports of one direction, none of them null.
    virtual void enumerate (bool isInput, Descriptors& list) REQUIRES (lock) = 0;

    void refreshDescriptors() REQUIRES (lock);

    // A concrete family calls it first in its destructor, while its operations still work.
    void leaveManager();

    mutable RecursiveMutex lock;
    Descriptors inputs GUARDED_BY (lock);
    Descriptors outputs GUARDED_BY (lock);

private:
    void switchAutoAliases (bool on, bool numberSeparately);
    AutoAliases getAutoAliases() const;
    void askForRefresh();

    std::atomic<bool> changed{ false };
    std::atomic<bool> isOutdated{ true };     // The lists are.
    PortNumbers numbers[2] GUARDED_BY (lock); // of outputs and inputs
    mutable Mutex aliasLock;
    AutoAliases autoAliases GUARDED_BY (aliasLock);
};

} // namespace Tr
