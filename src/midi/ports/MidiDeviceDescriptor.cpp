#include "midi/ports/MidiDeviceDescriptor.h"

#include "midi/ports/MidiDeviceFactory.h"
#include "midi/ports/PortNames.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;

MidiDeviceDescriptor::MidiDeviceDescriptor (MidiDeviceFactory* family, bool input, int number,
                                            const BString& portName, const BString& idInFamily,
                                            const BString& idOfInterface, const BString& driverName,
                                            const BString& maker) :
    factory (family),
    isInput (input),
    index (number),
    name (portName),
    manufacturer (maker),
    interfaceId (idOfInterface),
    portId (idInFamily),
    nativeName (driverName),
    codeOfFamily (family == nullptr ? 0 : family->typeCode())
{
}

std::unique_ptr<MidiDeviceDescriptor> MidiDeviceDescriptor::clone() const
{
    return std::unique_ptr<MidiDeviceDescriptor> (new MidiDeviceDescriptor (*this));
}

bool MidiDeviceDescriptor::equals (const MidiDeviceDescriptor* other) const
{
    return other != nullptr && factory == other->factory && isInput == other->isInput && index == other->index
           && instance == other->instance && kind == other->kind && name == other->name
           && manufacturer == other->manufacturer && interfaceId == other->interfaceId
           && portId == other->portId && nativeName == other->nativeName;
}

bool MidiDeviceDescriptor::isSamePort (const MidiDeviceDescriptor* other) const
{
    if (other == nullptr || (factory != nullptr && other->factory != nullptr && factory != other->factory)
        || isInput != other->isInput || name != other->name || manufacturer != other->manufacturer)
        return false;

    if (portId.isEmpty() && interfaceId.isEmpty() && other->portId.isEmpty() && other->interfaceId.isEmpty())
        return std::max (instance, 1) == std::max (other->instance, 1);
    return portId.equals (other->portId, true) && interfaceId.equals (other->interfaceId, true);
}

bool MidiDeviceDescriptor::matches (const MidiDeviceDescriptor* other, bool strict) const
{
    if (other == nullptr || (factory != nullptr && other->factory != nullptr && factory != other->factory)
        || isInput == other->isInput)
        return false;

    if (manufacturer != other->manufacturer)
        return false;

    const auto partner = partnerName (name);
    const auto& ownName = partner.isEmpty() ? name : partner;
    if (interfaceId == other->interfaceId && ! partner.isEmpty())
        return ownName == other->name && instance == other->instance;

    const auto fitting = strict ? baseName (ownName) == baseName (other->name)
                                : ! commonNamePart (ownName, other->name).isEmpty();
    return fitting && instance == other->instance;
}

BString MidiDeviceDescriptor::displayName() const
{
    return makeDisplayName (name, instance);
}

BString MidiDeviceDescriptor::typeName() const
{
    return factory == nullptr ? BString() : factory->typeName (isInput);
}

BString makeDisplayName (const BString& name, int instance)
{
    return instance <= 1 ? name : BString::format ("%s (%d)", name.c_str(), instance);
}

BString makeAliasDisplayName (const MidiDeviceDescriptor* descriptor, const MidiDeviceDescriptor* other)
{
    if (descriptor == nullptr || other == nullptr)
        return {};
    if (partnerName (descriptor->name) == other->name)
        return descriptor->displayName();

    auto name = baseName (descriptor->name);
    const auto otherName = baseName (other->name);
    if (name != otherName)
        if (const auto common = commonNamePart (name, otherName); ! common.isEmpty())
            name = common;
    return makeDisplayName (name, descriptor->instance);
}

} // namespace Tr
