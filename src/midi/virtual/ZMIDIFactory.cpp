#include "midi/virtual/ZMIDIFactory.h"

#include "foundation/Clock.h"
#include "foundation/Singleton.h"
#include "midi/ports/TypeCodes.h"
#include "midi/virtual/TVMidiInput.h"
#include "midi/virtual/TVMidiOutput.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;

static constinit Tarv::Singleton<ZMIDIFactory> theFactory{ "ZMIDIFactory" };

ZMIDIFactory* ZMIDIFactory::instance()
{
    return theFactory.get();
}

ZMIDIFactory* ZMIDIFactory::getExisting()
{
    return theFactory.getExisting();
}

ZMIDIFactory::ZMIDIFactory()
{
    setAutoAliasPrefix ("Tarv Virtual Port");
    disableAutoAliases();
}

ZMIDIFactory::~ZMIDIFactory()
{
    theFactory.deleted (this);
    leaveManager();
}

bool ZMIDIFactory::isLibraryAvailable()
{
    static const bool isThere = platform::hasZmidiLibrary();
    return isThere;
}

bool ZMIDIFactory::isBusAvailable()
{
    static const bool isThere = isLibraryAvailable() && ZMIDI_IsBusInstalled() != 0;
    return isThere;
}

void ZMIDIFactory::setBusName (const BString& name)
{
    {
        const std::lock_guard hold (namesLock);
        busName = name;
    }
    portsChanged();
}

BString ZMIDIFactory::getBusName() const
{
    const std::lock_guard hold (namesLock);
    return busName;
}

BString ZMIDIFactory::makePortName (bool isInput, const BString& name)
{
    if (name.isEmpty())
        return {};

    return addDirectionSuffix (isInput, withoutPrefix (cutPortName (name), isInput ? "To " : "From "));
}

BString ZMIDIFactory::addDirectionSuffix (bool isInput, const BString& name)
{
    const BString word (isInput ? "Virtual In" : "Virtual Out");
    return name.endsWith (word) ? name : name + " " + word;
}

int32_t ZMIDIFactory::typeCode() const
{
    return TypeCode::ZMID;
}

BString ZMIDIFactory::typeName (bool isInput) const
{
    return isInput ? "ZMIDI Input" : "ZMIDI Output";
}

int ZMIDIFactory::count (bool)
{
    return isBusAvailable() ? ZMIDI_GetPortCount (getBusName().c_str()) : 0;
}

void ZMIDIFactory::enumerate (bool isInput, Descriptors& list)
{
    list.clear();
    if (! isBusAvailable())
        return;

    expireNames();
    for (const auto& info : readBus (getBusName()))
        if (auto descriptor = describe (isInput, info))
            list.add (descriptor.release());
}

std::unique_ptr<MidiDeviceDescriptor> ZMIDIFactory::describe (bool isInput, const ZMIDIPortInfo& info) const
{
    const auto name = isInput ? info.outName() : info.inName();
    if (name.isEmpty())
        return nullptr;
    {
        const std::lock_guard hold (namesLock);
        if (recentNames.wasRemoved (isInput, name))
            return nullptr;
    }
    return std::make_unique<MidiDeviceDescriptor> (const_cast<ZMIDIFactory*> (this), isInput, info.index,
                                                   makePortName (isInput, name), info.portId(),
                                                   info.identifier(), name);
}

void ZMIDIFactory::expireNames()
{
    {
        const std::lock_guard hold (namesLock);
        if (! recentNames.expire (Tarv::millisecondsSinceStart()))
            return;
    }
    portsChanged();
}

void ZMIDIFactory::nativeNames (bool isInput, Tarv::BStringList& list)
{
    expireNames();
    MidiDeviceFactory::nativeNames (isInput, list);
    {
        const std::lock_guard hold (namesLock);
        recentNames.appendTo (isInput, list);
    }

    // The system's own list cuts names.
    constexpr int longestSystemName = 31;
    for (int i = 0, count = list.list.size(); i < count; ++i)
    {
        const auto& name = list.list[i];
        int bytes = 0;
        for (int characters = 0; bytes < name.length(); ++bytes)
            if ((name.c_str()[bytes] & 0xC0) != 0x80 && characters++ == longestSystemName)
                break;
        if (bytes < name.length())
            list.list.add (name.substring (0, bytes));
    }
}

void ZMIDIFactory::getPortPairNames (Tarv::BStringList& inputNames, Tarv::BStringList& outputNames)
{
    const auto nameAt = [] (const Descriptors& ports, int index) -> BString
    {
        for (const auto* port : ports)
            if (port != nullptr && port->index == index)
                return port->nativeName;
        return {};
    };

    const std::lock_guard hold (lock);
    refreshDescriptors();
    inputNames.list.clear();
    outputNames.list.clear();
    for (const auto* port : inputs)
        if (port != nullptr)
        {
            inputNames.list.add (port->nativeName);
            outputNames.list.add (nameAt (outputs, port->index));
        }
    for (const auto* port : outputs)
        if (port != nullptr && nameAt (inputs, port->index).isEmpty())
        {
            inputNames.list.add ({});
            outputNames.list.add (port->nativeName);
        }
}

std::unique_ptr<MidiDeviceBase> ZMIDIFactory::createPort (const MidiDeviceDescriptor& descriptor)
{
    if (descriptor.isInput)
        return std::make_unique<TVMidiInput> (descriptor.clone());
    return std::make_unique<TVMidiOutput> (descriptor.clone());
}

ZMIDI_HANDLE ZMIDIFactory::connect (const MidiDeviceDescriptor& descriptor, ZMIDI_CALLBACK callback,
                                    void* context, Tarv::BStringList* messages)
{
    const auto fail = [messages] (const BString& reason) -> ZMIDI_HANDLE
    {
        if (messages != nullptr)
            messages->list.add (reason);
        return 0;
    };
    if (! isBusAvailable())
        return fail ("Virtual MIDI library is not installed.");

    const auto isInput = descriptor.isInput;
    const auto bus = getBusName();
    const std::lock_guard hold (busLock);
    {
        const std::lock_guard holdNames (namesLock);
        if (recentNames.wasRemoved (isInput, descriptor.nativeName))
            return 0;
    }

    // Its place may have changed since it was listed.
    const auto ports = readBus (bus);
    const auto found =
        std::find_if (ports.begin(), ports.end(),
                      [&] (const ZMIDIPortInfo& info)
                      {
                          return info.portId() == descriptor.portId
                                 && (isInput ? info.outName() : info.inName()) == descriptor.nativeName;
                      });
    int result = ZMIDI_PORT_GONE;
    ZMIDI_HANDLE handle = 0;
    if (found != ports.end())
        result = ZMIDI_Connect (bus.c_str(), found->index, isInput ? ZMIDI_RECEIVE : ZMIDI_SEND, callback,
                                context, &handle);
    if (result == 0)
        return handle;

    return fail (BString::format ("Error opening virtual MIDI %s device '%s':\r\n%s", isInput ? "IN" : "OUT",
                                  descriptor.displayName().c_str(),
                                  result == ZMIDI_PORT_IN_USE ? "port seems to be in use already."
                                                              : busErrorText (result).c_str()));
}

} // namespace Tr
