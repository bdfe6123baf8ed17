// Adding, removing and finding ports on the virtual bus.

#include "foundation/Clock.h"
#include "foundation/ErrorMessageCallback.h"
#include "midi/ports/MidiManager.h"
#include "midi/ports/TypeCodes.h"
#include "midi/virtual/ZMIDIFactory.h"

#include <algorithm>
#include <chrono>
#include <set>
#include <thread>

namespace Tr
{

using Tarv::BString;

ZMIDIFactory::BusPorts ZMIDIFactory::readBus (const BString& bus) const
{
    const std::lock_guard hold (busLock);
    BusPorts ports;
    const auto number = isBusAvailable() ? ZMIDI_GetPortCount (bus.c_str()) : 0;
    for (int i = 0; i < number; ++i)
    {
        ZMIDIPortInfo info;
        info.port.header = ZMIDI_PORT_HEADER;
        info.index = i;
        if (ZMIDI_GetPortInfo (bus.c_str(), i, &info.port) == 0)
            ports.push_back (info);
    }
    return ports;
}

void ZMIDIFactory::askForRefresh()
{
    portsChanged();
    if (auto* manager = MidiManager::getExisting())
        manager->scheduleRefresh (20);
}

// --- Adding -------------------------------------------------------------------------------------------

bool ZMIDIFactory::addPort (const BString& inName, const BString& outName, bool reportErrors,
                            uint32_t* newPort)
{
    if (newPort != nullptr)
        *newPort = 0;
    if (! isBusAvailable())
    {
        if (reportErrors)
            Tarv::logError ("Virtual MIDI Ports (ZMIDI) are not installed. Re-run the installer.");
        return false;
    }

    auto in = cutPortName (inName), out = cutPortName (outName);
    BString error;
    bool isAdded = false;
    {
        const std::lock_guard hold (busLock);
        const bool isAnyWanted = ! in.isEmpty() || ! out.isEmpty();
        for (const auto& info : readBus (getBusName()))
        {
            if (info.inName() == in)
                in.clear();
            if (info.outName() == out)
                out.clear();
        }
        if (isAnyWanted && in.isEmpty() && out.isEmpty())
            return true;
        isAdded = addToBus (in, out, error);
        if (isAdded && newPort != nullptr && in == cutPortName (inName) && out == cutPortName (outName))
            *newPort = readBus (getBusName()).back().port.number;
    }

    const auto& name = in.isEmpty() ? out : in;
    if (isAdded && in == out)
        Tarv::logInfo ("Adding virtual MIDI IN/OUT port: %s", in.c_str());
    else if (isAdded && in.isEmpty())
        Tarv::logInfo ("Adding virtual MIDI OUT port: '%s'", out.c_str());
    else if (isAdded && ! out.isEmpty())
        Tarv::logInfo ("Adding virtual MIDI IN/OUT port: IN:'%s' / OUT:'%s'", in.c_str(), out.c_str());
    else if (isAdded)
        Tarv::logInfo ("Adding virtual MIDI IN port: '%s'", in.c_str());
    else if (reportErrors)
        Tarv::logError ("Unable to add virtual MIDI port \"%s\":\r\n%s", name.c_str(), error.c_str());

    askForRefresh();
    return isAdded;
}

bool ZMIDIFactory::addToBus (const BString& inName, const BString& outName, BString& error)
{
    const auto now = Tarv::millisecondsSinceStart();
    {
        const std::lock_guard hold (namesLock);
        recentNames.added (false, inName, now);
        recentNames.added (true, outName, now);
    }
    const auto result = ZMIDI_AddPort (getBusName().c_str(), inName.c_str(), outName.c_str(), 0);
    if (result == 0)
        return true;

    error = busErrorText (result);
    const std::lock_guard hold (namesLock);
    recentNames.takeBack (false, inName);
    recentNames.takeBack (true, outName);
    return false;
}

// --- Removing -----------------------------------------------------------------------------------------

bool ZMIDIFactory::removePort (int index)
{
    for (const auto& info : readBus (getBusName()))
        if (info.index == index)
            return removePortRecord (info.port);
    return false;
}

bool ZMIDIFactory::removePortByNumber (uint32_t number)
{
    for (const auto& info : readBus (getBusName()))
        if (info.port.number == number)
            return removePortRecord (info.port);
    return false;
}

bool ZMIDIFactory::removePortByName (const BString& fullName)
{
    const auto name = cutPortName (fullName);
    if (name.isEmpty())
        return false;

    BusPorts found;
    for (const auto& info : readBus (getBusName()))
        if (info.inName() == name || info.outName() == name)
            found.push_back (info);
    return ! found.empty() && removePorts (found);
}

bool ZMIDIFactory::removePorts (const BusPorts& ports)
{
    return std::count_if (ports.begin(), ports.end(),
                          [this] (const auto& info) { return ! removePortRecord (info.port); })
           == 0;
}

bool ZMIDIFactory::removePortRecord (const ZMIDI_PORT& port)
{
    if (! isBusAvailable())
        return false;

    const ZMIDIPortInfo info{ port };
    const BString bus (port.bus, sizeof (port.bus));
    const auto in = info.inName(), out = info.outName();
    if (bus.isEmpty() || bus == getBusName())
    {
        {
            const auto now = Tarv::millisecondsSinceStart();
            const std::lock_guard hold (namesLock);
            recentNames.removed (false, in, now);
            recentNames.removed (true, out, now);
        }
        closeOwnPort (false, in);
        closeOwnPort (true, out);
    }

    int result = -1;
    {
        const std::lock_guard hold (busLock);
        for (const auto& present : readBus (bus))
            if (present.port.number == port.number && present.inName() == in && present.outName() == out)
            {
                result = ZMIDI_RemovePort (bus.c_str(), present.index);
                break;
            }
    }

    const bool isRemoved = result == 0 || result == ZMIDI_PORT_GONE;
    if (isRemoved)
        Tarv::logInfo ("Removing virtual MIDI port: %s", info.name().c_str());
    else
    {
        const std::lock_guard hold (namesLock);
        recentNames.takeBack (false, in);
        recentNames.takeBack (true, out);
    }
    if (! isRemoved && result != -1)
        Tarv::logError ("Problem removing virtual MIDI port \"%s\":\r\n%s", info.name().c_str(),
                        busErrorText (result).c_str());
    askForRefresh();
    return isRemoved;
}

void ZMIDIFactory::closeOwnPort (bool isInput, const BString& name)
{
    auto* manager = MidiManager::getExisting();
    if (manager == nullptr || name.isEmpty())
        return;

    manager->refreshIfNeeded();
    const auto shown = makePortName (isInput, name);
    if (isInput)
        manager->closeInput (manager->findOrAddInput (shown, TypeCode::ZMID, false));
    else
        manager->closeOutput (manager->findOrAddOutput (shown, TypeCode::ZMID, false));
}

// --- A number of ports --------------------------------------------------------------------------------

bool ZMIDIFactory::setPortCount (const BString& baseName, int wanted)
{
    if (! isBusAvailable())
        return false;
    wanted = std::max (wanted, 0);
    if (wanted > 0 && baseName.isEmpty())
    {
        Tarv::logError ("ZMIDI: cannot create %d ports if no name is given.", wanted);
        return false;
    }

    Tarv::BOwnedList<ZMIDIPortInfo*> list;
    listBusPorts (&list, getBusName(), {});
    BusPorts ports;
    for (const auto* info : list)
        ports.push_back (*info);

    const bool isForeign =
        wanted > 0
        && std::any_of (ports.begin(), ports.end(),
                        [&] (const ZMIDIPortInfo& info)
                        { return info.port.kind != 3 || info.name().indexOf (baseName) < 0; });
    const auto staying = isForeign ? 0 : std::min (ports.size(), static_cast<size_t> (wanted));
    const bool isChanged = staying != ports.size() || staying != static_cast<size_t> (wanted);

    bool isAllRemoved = true;
    if (staying < ports.size())
    {
        BusPorts leaving (ports.begin() + static_cast<std::ptrdiff_t> (staying), ports.end());
        std::reverse (leaving.begin(), leaving.end());
        isAllRemoved = removePorts (leaving);
        std::this_thread::sleep_for (std::chrono::milliseconds (settleTime));
    }

    std::set<BString> taken;
    for (const auto& info : readBus (getBusName()))
        taken.insert ({ info.inName(), info.outName() });
    for (int number = 1, missing = wanted - static_cast<int> (staying); missing > 0; ++number)
    {
        const auto name = cutPortName (BString::format ("%s %d", baseName.c_str(), number));
        if (taken.contains (name))
            continue;

        BString error;
        if (! addToBus (name, name, error))
        {
            Tarv::logError ("Unable to add virtual MIDI port \"%s\":\r\n%s", name.c_str(), error.c_str());
            askForRefresh();
            return false;
        }
        --missing;
    }

    if (isChanged)
    {
        Tarv::logInfo ("Now using %d virtual MIDI ports.", wanted);
        askForRefresh();
    }
    return isAllRemoved;
}

// --- Finding ------------------------------------------------------------------------------------------

int ZMIDIFactory::findPortIndex (const BString& inName, const BString& outName) const
{
    const auto in = cutPortName (inName), out = cutPortName (outName);
    if (in.isEmpty() && out.isEmpty())
        return -1;
    for (const auto& info : readBus (getBusName()))
        if (info.inName() == in && info.outName() == out)
            return info.index;
    return -1;
}

bool ZMIDIFactory::hasPortName (const BString& name) const
{
    return findPortIndex (name, name) >= 0;
}

BString ZMIDIFactory::getPortName (int index) const
{
    for (const auto& info : readBus (getBusName()))
        if (info.index == index)
            return withoutPrefix (info.inName(), "From ");
    return {};
}

int ZMIDIFactory::listBusPorts (Tarv::BOwnedList<ZMIDIPortInfo*>* list, const BString& bus,
                                const BString& filter) const
{
    if (list == nullptr && filter.isEmpty())
        return isBusAvailable() ? ZMIDI_GetPortCount (bus.c_str()) : 0;

    const auto isMatch = [&] (const ZMIDIPortInfo& info)
    {
        if (filter.isEmpty())
            return true;
        const auto name = withoutPrefix (withoutPrefix (info.name(), "To "), "From ");
        const auto last = filter.c_str()[filter.length() - 1];
        return last >= '0' && last <= '9' ? name.equals (filter, true)
                                          : name.startsWith (filter.c_str(), true);
    };

    auto ports = readBus (bus);
    std::erase_if (ports, [&] (const auto& info) { return ! isMatch (info); });
    int sides = 0;
    for (const auto& info : ports)
        sides += info.port.kind == 3 ? 2 : 1;

    if (list != nullptr)
    {
        std::sort (ports.begin(), ports.end(),
                   [] (const auto& a, const auto& b) { return a.identifier() < b.identifier(); });
        list->clear();
        for (const auto& info : ports)
            list->add (new ZMIDIPortInfo (info));
    }
    return sides > 1 ? sides / 2 : sides;
}

} // namespace Tr
