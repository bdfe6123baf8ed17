#include "midi/virtual/ZMIDIFactory.h"

#include "foundation/Singleton.h"
#include "foundation/Utf8.h"
#include "midi/ports/TypeCodes.h"
#include "platform/lock.h"

#include <cstring>

namespace Tr
{

using platform::MidiPort;
using Tarv::BString;

static constinit Tarv::Singleton<ZMIDIFactory> zmidiFactory{ "ZMIDIFactory" };

ZMIDIFactory* ZMIDIFactory::instance()
{
    return zmidiFactory.get();
}

ZMIDIFactory* ZMIDIFactory::getExisting()
{
    return zmidiFactory.getExisting();
}

ZMIDIFactory::ZMIDIFactory()
{
    setAutoAliasPrefix ("Tarv Virtual Port");
    disableAutoAliases();
}

ZMIDIFactory::~ZMIDIFactory()
{
    zmidiFactory.deleted (this);
    leaveManager();
}

// --- Names --------------------------------------------------------------------------------------------

BString ZMIDIFactory::cutPortName (const BString& name)
{
    return Tarv::cutUtf8 (name, 80);
}

BString ZMIDIFactory::makePortName (bool isInput, const BString& name)
{
    if (name.isEmpty())
        return {};

    const char* prefix = isInput ? "To " : "From ";
    const auto cut = cutPortName (name);
    return addDirectionSuffix (
        isInput, cut.startsWith (prefix) ? cut.substring (static_cast<int> (std::strlen (prefix))) : cut);
}

BString ZMIDIFactory::addDirectionSuffix (bool isInput, const BString& name)
{
    const BString word (isInput ? "Virtual In" : "Virtual Out");
    return name.endsWith (word) ? name : name + " " + word;
}

BString ZMIDIFactory::findShownName (bool isInput, const BString& name)
{
    if (auto* family = getExisting())
    {
        const auto cut = cutPortName (name);
        const Lock hold (family->lock);
        family->refreshDescriptors();
        for (const auto* port : isInput ? family->inputs : family->outputs)
            if (port->nativeName == cut)
                return port->displayName();
    }
    return makePortName (isInput, name);
}

// --- As a family --------------------------------------------------------------------------------------

int32_t ZMIDIFactory::typeCode() const
{
    return TypeCode::ZMID;
}

BString ZMIDIFactory::typeName (bool isInput) const
{
    return isInput ? "ZMIDI Input" : "ZMIDI Output";
}

static BString makePortId (uint32_t number)
{
    return BString::format ("%08X", number);
}

void ZMIDIFactory::enumerate (bool isInput, Descriptors& list)
{
    list.clear();
    const Lock hold (portsLock);
    for (size_t i = 0; i < ports.size(); ++i)
    {
        const auto& port = ports[i];
        if ((isInput ? port.out : port.in).port == nullptr)
            continue;
        const auto& name = isInput ? port.outName : port.inName;
        const auto id = makePortId (port.number);
        list.add (new MidiDeviceDescriptor (this, isInput, static_cast<int32_t> (i),
                                            makePortName (isInput, name), id, "port " + id, name));
    }
}

std::shared_ptr<MidiPort> ZMIDIFactory::openPort (const MidiDeviceDescriptor& descriptor, BString& error)
{
    const Lock hold (portsLock);
    for (auto& port : ports)
    {
        auto& side = descriptor.isInput ? port.out : port.in;
        if (side.port == nullptr || makePortId (port.number) != descriptor.portId)
            continue;
        if (! side.use.expired())
        {
            error = BString::format (
                "Error opening virtual MIDI %s device '%s':\r\nport seems to be in use already.",
                descriptor.isInput ? "IN" : "OUT", descriptor.displayName().c_str());
            return nullptr;
        }
        // This shared pointer has a count of its own. So `use` expires when the port object releases the
        // port.
        std::shared_ptr<MidiPort> opened (side.port.get(), [kept = side.port] (MidiPort*) {});
        side.use = opened;
        return opened;
    }
    return nullptr; // the port is being removed
}

} // namespace Tr
