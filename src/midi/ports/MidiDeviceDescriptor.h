#pragma once

#include "foundation/BString.h"

#include <cstdint>
#include <memory>

namespace Tr
{

class MidiDeviceFactory;

// Names one port of one family and direction. The family's lists hold the originals; everybody else works
// on copies, which never change.
class MidiDeviceDescriptor
{
public:
    MidiDeviceDescriptor() = default;
    MidiDeviceDescriptor (MidiDeviceFactory* family, bool input, int number, const Tarv::BString& portName,
                          const Tarv::BString& idInFamily = {}, const Tarv::BString& idOfInterface = {},
                          const Tarv::BString& driverName = {}, const Tarv::BString& maker = {});
    virtual ~MidiDeviceDescriptor() = default;

    // Subclasses with fields of their own override both, and compare their fields too.
    virtual std::unique_ptr<MidiDeviceDescriptor> clone() const;
    virtual bool equals (const MidiDeviceDescriptor* other) const;

    // Whether both name the same port, seen at different times.
    virtual bool isSamePort (const MidiDeviceDescriptor* other) const;

    // Whether the other one is the port of the other direction of the same device.
    virtual bool matches (const MidiDeviceDescriptor* other, bool strict) const;

    // What users see, and the key of aliases and settings: "Synth", or "Synth (2)".
    Tarv::BString displayName() const;

    int32_t typeCode() const { return factory == nullptr ? 0 : codeOfFamily; } // 0 without a family
    Tarv::BString typeName() const; // Empty without a family. For its ports: see below.

    // Not owned; null when the family is not there. It stays as long as its ports do. A descriptor may outlive
    // it, so nobody else calls it.
    MidiDeviceFactory* factory = nullptr;
    bool isInput = false;
    int32_t index = 0; // in the family's enumeration; -1 for a port that was not seen
    Tarv::BString name;
    Tarv::BString manufacturer;
    int32_t instance = 0;      // 1, 2, 3... among ports of one name; 0 for a unique name
    Tarv::BString interfaceId; // of the physical interface
    Tarv::BString portId;      // of the port within the family
    Tarv::BString nativeName;  // as the driver knows it, where that differs
    int32_t kind = 0;          // code of the subclass

protected:
    MidiDeviceDescriptor (const MidiDeviceDescriptor&) = default;
    MidiDeviceDescriptor& operator= (const MidiDeviceDescriptor&) = default;

private:
    int32_t codeOfFamily = 0;
};

Tarv::BString makeDisplayName (const Tarv::BString& name, int instance);

// One name for the two ports of a device.
Tarv::BString makeAliasDisplayName (const MidiDeviceDescriptor* descriptor,
                                    const MidiDeviceDescriptor* other);

} // namespace Tr
