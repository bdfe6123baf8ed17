// How aliases are written to settings, projects and routes, and read back.

#include "foundation/ApplicationSettings.h"
#include "foundation/BVar.h"
#include "foundation/BXmlElement.h"
#include "foundation/ErrorMessageCallback.h"
#include "foundation/LengthPrefixed.h"
#include "foundation/Utf8.h"
#include "midi/routing/MIDIAliasManager.h"
#include "midi/routing/MidiLock.h"

#include <set>

namespace Tr
{

using Tarv::BString;

namespace
{

constexpr const char* aliasSection = "MIDI.alias";

BString nameKey (int number)
{
    return "Name" + BString::fromInt (number);
}

BString deviceKey (int number)
{
    return "Device" + BString::fromInt (number);
}

// Returns the key for the open project. It is stored if the user has chosen this device instead of the one
// that the project lends.
BString projectKey (int number)
{
    return "Project" + BString::fromInt (number);
}

} // namespace

// --- XML: <Input Name="Keys" Type="in" Device="USB Keys"/> --------------------------------------------

bool MIDIAlias::writeDefinition (Tarv::BXmlElement& parent, const char* tag) const
{
    if (! isValid())
        return false;

    const auto chosen = getChoice();
    auto& element = *parent.addChild (BString (tag));
    element.setAttribute ("Name", getName());
    element.setAttribute ("Type", isInput() ? "in" : "out");
    element.setAttribute ("Device", chosen.isEmpty() && hasFlag (directPort) ? getDevice() : chosen);
    return true;
}

MIDIAlias::MIDIAlias (const Tarv::BXmlElement& element) : MIDIAlias (element.getAttribute ("Name"), invalid)
{
    const auto type = element.getAttribute ("Type");
    if (name.isEmpty())
        return;

    if (type.equals ("in", true))
        direction = input;
    else if (type.equals ("out", true))
        direction = output;
    else
        return;
    setDevice (element.getAttribute ("Device"));
}

MIDIAlias* MIDIAliasManager::addFromDefinition (const Tarv::BXmlElement& element, const BString& lender)
{
    const bool hasDevice = element.findAttribute ("Device") != nullptr;
    return getAlias (mergeAlias (std::make_unique<MIDIAlias> (element), hasDevice, lender));
}

// --- JSON: {"name":"Keys","input":true} ---------------------------------------------------------------

bool MIDIAlias::toJSON (Tarv::BVar& value) const
{
    if (! isValid())
        return false;

    value = Tarv::BVar::makeObject();
    value.setMemberString ("name", getName());
    value.setMemberBool ("input", isInput());
    return true;
}

MIDIAlias::MIDIAlias (const Tarv::BVar& value, Tarv::ErrorMessageCallback* errors) :
    MIDIAlias (value.getMember ("name").getText(), invalid)
{
    if (name.isEmpty())
    {
        if (errors != nullptr)
            errors->error ("invalid MIDI alias definition.");
        return;
    }

    direction = value.getMemberBool ("input", false) ? input : output;
    setDevice (value.getMemberBool ("dontQuery", false) ? BString (noPersistentDeviceText)
                                                        : value.getMember ("dev").getText());
}

MIDIAlias* MIDIAliasManager::addFromJSON (const Tarv::BVar& value, Tarv::ErrorMessageCallback* errors,
                                          const BString& lender)
{
    const bool hasDevice = value.getMember ("dev").getType() != Tarv::BVar::Unset;
    return getAlias (mergeAlias (std::make_unique<MIDIAlias> (value, errors), hasDevice, lender));
}

// --- Settings: Name0=Keys, Device0=1:USB Keys ---------------------------------------------------------

void MIDIAlias::writeLegacy (Tarv::BIniSection& section, int number) const
{
    section.setString (nameKey (number), getName());
    section.setString (deviceKey (number), BString::fromInt (getDirection()) + ":" + getChoice());
}

void MIDIAlias::readLegacy (const Tarv::BIniSection& section, int number)
{
    // Older versions kept the names of some ports in Latin-1.
    const auto read = [&] (const BString& key) { return Tarv::latin1ToUtf8 (section.getString (key)); };
    setName (read (nameKey (number)));

    const auto text = read (deviceKey (number));
    const auto colon = text.indexOf (":");
    int type = invalid;
    const bool hasType = colon > 0 && text.scanIntAt (&type, 0, colon) && type >= invalid && type <= output;
    setDirection (hasType ? type : invalid);
    setDevice (hasType ? text.substring (colon + 1) : text);
}

void MIDIAliasManager::loadSettings (Tarv::ApplicationSettings& settings)
{
    const auto section = settings.getSection (aliasSection)->getAll();
    const MidiLock hold;
    const Update update;
    std::set<const MIDIAlias*> loaded;
    for (int number = 0; ! section.getString (nameKey (number)).isEmpty(); ++number)
    {
        auto alias = std::make_unique<MIDIAlias> (BString(), MIDIAlias::invalid);
        alias->readLegacy (section, number);
        if (auto* merged = getAlias (mergeAlias (std::move (alias), true, {})))
        {
            merged->restoreOverruling (section.getString (projectKey (number)));
            loaded.insert (merged);
        }
    }
    for (const auto& alias : aliases)
        if (! loaded.contains (alias.get()) && ! alias->hasFlag (MIDIAlias::automatic)
            && alias->setDevice ({}))
            noteEvent (*alias, MIDIAlias::changedPending);
    notifyChanged();
}

void MIDIAliasManager::saveSettings (Tarv::ApplicationSettings& settings) const
{
    Tarv::BIniSection section;
    int number = 0;
    {
        const MidiLock hold;
        for (const auto& alias : aliases)
        {
            const auto overruled = alias->getOverruledProject();
            if (! alias->isValid() || alias->hasFlag (MIDIAlias::automatic)
                || (alias->getChoice().isEmpty() && overruled.isEmpty()))
                continue;
            if (! overruled.isEmpty())
                section.setString (projectKey (number), overruled);
            alias->writeLegacy (section, number++);
        }
    }
    settings.getSection (aliasSection)->replaceAll (section);
}

// --- Lists of names -----------------------------------------------------------------------------------

int MIDIAliasList::readBinary (const BString& text, int position, int direction)
{
    constexpr int header = 8; // "MIDA" and four hex digits with the count
    aliases.clear();
    const int number = text.substring (position + 4, 4).hexToInt (-1);
    if (position < 0 || text.length() < position + header || text.substring (position, 4) != "MIDA"
        || number < 0)
        return 0;

    const MIDIAliasManager::Update update;
    int end = position + header;
    for (int i = 0; i < number && end < text.length(); ++i)
    {
        BString name;
        const auto used = Tarv::decodeLengthPrefixed (text, end, &name);
        if (used == 0)
            return 0;
        end += used;
        add (MIDIAliasManager::instance()->findAlias (name, direction, true));
    }
    return end - position;
}

void MIDIAliasList::readTextList (const Tarv::BXmlElement& element, int direction)
{
    aliases.clear();
    const MIDIAliasManager::Update update;
    for (const auto& child : element.children)
    {
        if (! child->name.equals ("Port", true))
            continue;

        BString name;
        for (const auto& part : child->children)
            if (part->isText())
                name += part->getText();
        add (MIDIAliasManager::instance()->findAlias (name, direction, true));
    }
}

} // namespace Tr
