#include "foundation/ApplicationSettings.h"
#include "foundation/CompareText.h"
#include "foundation/Utf8.h"
#include "midi/ports/MidiManager.h"
#include "midi/ports/TypeCodes.h"
#include "midi/routing/MidiLock.h"

#include <vector>

// The ports that the user worked with, and the options of each input, in the settings file:
//
//     [MIDI.in]
//     Name0=USB Keys
//     Options0=FTFF4944494DT
//
// Devices with the same name are numbered by the place where they are plugged in:
//
//     [MIDI.ports]
//     Name0=usb keys
//     Port0=
//     Place0=alsa:pci0000:00/0000:00:14.0/2:0:0
//     Number0=in 2

namespace Tr
{

using Tarv::BString;

namespace
{

constexpr const char* sectionName (bool isInput)
{
    return isInput ? "MIDI.in" : "MIDI.out";
}

char flagText (bool flag)
{
    return flag ? 'T' : 'F';
}

bool readFlag (const BString& text, int position)
{
    return text.length() > position && text.c_str()[position] == 'T';
}

// Returns the family of a port as text: two flags, which are all that old files have, and the code in eight
// hexadecimal digits.
BString familyText (int32_t typeCode)
{
    return BString() + flagText (typeCode == TypeCode::ZMID) + flagText (typeCode == TypeCode::IntM)
           + BString::hex32 (typeCode, 8);
}

// If the text has no readable code, its flags count.
int32_t readFamily (const BString& text)
{
    const auto flags = readFlag (text, 1)   ? TypeCode::IntM
                       : readFlag (text, 0) ? TypeCode::ZMID
                                            : TypeCode::MIDI;
    return text.length() < 10 ? flags : text.substring (2, 8).hexToInt (flags);
}

constexpr const char* numbersSection = "MIDI.ports";
constexpr const char* numberPrefixes[] = { "out ", "in " };

// Older versions kept the names of some ports in Latin-1.
BString readName (const Tarv::BIniSection& section, int number)
{
    return Tarv::latin1ToUtf8 (section.getString (BString::format ("Name%d", number)));
}

void saveNumbers (MidiDeviceFactory& devices, Tarv::ApplicationSettings& settings)
{
    Tarv::BIniSection section;
    for (const auto& [key, value] : settings.getSection (numbersSection)->getAll())
        if (! Tarv::isDigit (key.view().back())) // a switch of the page about ports, which stays
            section.setString (key, value);
    int count = 0;
    for (const auto isInput : { true, false })
        for (const auto& port : devices.listSharedNames (isInput))
        {
            section.setString (BString::format ("Name%d", count), port.name);
            section.setString (BString::format ("Port%d", count), port.portId);
            section.setString (BString::format ("Place%d", count), port.interfaceId);
            section.setString (BString::format ("Number%d", count),
                               BString::format ("%s%d", numberPrefixes[isInput], port.number));
            ++count;
        }
    settings.getSection (numbersSection)->replaceAll (section);
}

void loadNumbers (MidiDeviceFactory& devices, Tarv::ApplicationSettings& settings)
{
    const auto section = settings.getSection (numbersSection)->getAll();
    std::vector<PortNumbers::Known> known[2];
    for (int i = 0; section.hasKey (BString::format ("Name%d", i)); ++i)
    {
        const auto text = section.getString (BString::format ("Number%d", i));
        const bool isInput = text.startsWith (numberPrefixes[true]);
        int number = 0;
        if (Tarv::BIniSection::readInt (text.substring (isInput ? 3 : 4), number) && number > 0)
            known[isInput].push_back ({ readName (section, i),
                                        section.getString (BString::format ("Port%d", i)),
                                        section.getString (BString::format ("Place%d", i)), number });
    }
    for (const auto isInput : { true, false })
        devices.restoreNumbers (isInput, known[isInput]);
}

} // namespace

BString MMDevIn::optionsText (bool wanted) const
{
    return BString() + flagText (passActiveSensing) + flagText (passClock) + familyText (typeCode())
           + flagText (wanted);
}

void MMDevIn::readOptions (const BString& text)
{
    setOptions (text.length() < 2 || readFlag (text, 1), readFlag (text, 0));
}

BString MMDevOut::optionsText (bool wanted) const
{
    return familyText (typeCode()) + flagText (wanted);
}

void MidiManager::savePortSettings (Tarv::ApplicationSettings& settings)
{
    refreshIfNeeded();
    if (! refreshedOnce) // no port can have been requested yet, so the stored ones stay
        return;
    if (auto* devices = findFactory (TypeCode::MIDI))
        saveNumbers (*devices, settings);
    if (! persistPortSettings)
        return;
    for (const auto isInput : { true, false })
    {
        Tarv::BIniSection section;
        int number = 0;
        for (const auto* entry : table (isInput).all())
        {
            const auto isWanted = entry->getState()->isOpen() || entry->isRequested();
            const auto name = entry->displayName();
            if (name.isEmpty() || ! (isWanted || entry->hasOwnOptions()))
                continue;
            section.setString (BString::format ("Name%d", number), name);
            section.setString (BString::format ("Options%d", number), entry->optionsText (isWanted));
            ++number;
        }
        settings.getSection (sectionName (isInput))->replaceAll (section);
    }
}

// An absent port gets an entry that waits for it, so that aliases and routes can bind to it.
void MidiManager::loadPortSettings (Tarv::ApplicationSettings& settings)
{
    if (auto* devices = findFactory (TypeCode::MIDI))
        loadNumbers (*devices, settings);
    refreshIfNeeded();
    for (const auto isInput : { true, false })
    {
        for (auto* entry : table (isInput).all())
            entry->resetOptions();

        const auto section = settings.getSection (sectionName (isInput))->getAll();
        for (int number = 0; section.hasKey (BString::format ("Name%d", number)); ++number)
        {
            const auto stored = readName (section, number);
            BString present;
            {
                const MidiLock hold;
                present = findByFormerName (isInput, stored);
            }
            const auto& name = present.isEmpty() ? stored : present;
            const auto options = section.getString (BString::format ("Options%d", number));
            const auto typeCode = readFamily (options.substring (isInput ? 2 : 0));
            if (auto* entry = table (isInput).at (findOrAdd (isInput, name, typeCode, true)))
                entry->readOptions (options);
        }
    }
}

} // namespace Tr
