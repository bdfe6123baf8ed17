// How routes are written to settings and projects, and read back.

#include "foundation/BIniFile.h"
#include "foundation/BLogger.h"
#include "foundation/BVar.h"
#include "foundation/BXmlElement.h"
#include "foundation/BXmlParser.h"
#include "foundation/Utf8.h"
#include "midi/routing/MIDIAliasManager.h"
#include "midi/routing/MIDIRouter.h"
#include "midi/routing/MidiLock.h"

namespace Tr
{

using Tarv::BString;

namespace
{
constexpr const char* routesSection = "MIDI.routes";
}

// --- JSON: {"src":{...},"dst":{...},"disabled":true} --------------------------------------------------

bool MIDIRoute::toJSON (Tarv::BVar& value) const
{
    const bool isDisabled = hasFlag (disabled);
    if (getFrom() == nullptr || getTo() == nullptr || hasFlag (deleted | nonPersistent)
        || (hasFlag (nonPersistentUnlessDisabled) && ! isDisabled))
        return false;

    value = Tarv::BVar::makeObject();
    Tarv::BVar alias;
    if (getFrom()->toJSON (alias))
        value.setMember ("src", alias);
    if (getTo()->toJSON (alias))
        value.setMember ("dst", alias);
    if (isDisabled)
        value.setMemberBool ("disabled", true);
    if (hasFlag (hidden))
        value.setMemberBool ("hidden", true);
    return true;
}

MIDIRoute::MIDIRoute (const Tarv::BVar& value, Tarv::ErrorMessageCallback* errors, const BString& lender)
{
    if (value.isObject())
    {
        if (value.getMemberBool ("disabled", false))
            flags |= disabled;
        if (value.getMemberBool ("hidden", false))
            flags |= hidden;

        const MIDIAliasManager::Update update;
        from = MIDIAliasManager::instance()->addFromJSON (value.getMember ("src"), errors, lender);
        to = MIDIAliasManager::instance()->addFromJSON (value.getMember ("dst"), errors, lender);
    }

    if (errors != nullptr && (getFrom() == nullptr || getTo() == nullptr))
        errors->error ("invalid route definition.");
}

void MIDIRouter::toJSON (Tarv::BVar& value) const
{
    value = Tarv::BVar::makeArray();
    const MidiLock hold;
    for (const auto& route : routes)
        if (Tarv::BVar one; route->toJSON (one))
            value.asArray().add (one);
}

bool MIDIRouter::replaceByJSON (const BString& text, const BString& lender)
{
    const MIDIAliasManager::Update aliasUpdate; // New aliases are reported together with the routes.
    const auto list = Tarv::BVar::fromJSON (text);
    Routes loaded;
    if (list.isArray())
        for (const auto& one : list.getElements())
            loaded.push_back (std::make_unique<MIDIRoute> (one, Tarv::BLogger::instance(), lender));
    replaceRoutes (std::move (loaded));
    return text.isEmpty() || list.isArray();
}

void MIDIRouter::replaceRoutes (Routes next)
{
    // Ports close only when the lock is released, so a port that stays in use stays open.
    const MidiLock hold;
    const Update update;
    removeAllRoutes();
    for (auto& route : next)
        add (std::move (route), true);
}

// --- Older forms: pairs of names, and XML -------------------------------------------------------------

MIDIRoute::MIDIRoute (const BString& inputName, const BString& outputName)
{
    const auto isUsable = [] (const BString& name) { return ! name.isEmpty() && name.indexOf ("\"") < 0; };
    if (! isUsable (inputName) || ! isUsable (outputName))
        return;

    const MIDIAliasManager::Update update;
    from = MIDIAliasManager::instance()->findAlias (inputName, MIDIAlias::input, true);
    to = MIDIAliasManager::instance()->findAlias (outputName, MIDIAlias::output, true);
}

MIDIRoute::MIDIRoute (const Tarv::BXmlElement& element, const BString& lender)
{
    if (element.getBoolAttribute ("Disabled", false))
        flags |= disabled;
    if (element.getBoolAttribute ("Hidden", false))
        flags |= hidden;

    const MIDIAliasManager::Update update;
    if (const auto* source = element.findChild ("From"))
        from = MIDIAliasManager::instance()->addFromDefinition (*source, lender);
    if (const auto* destination = element.findChild ("To"))
        to = MIDIAliasManager::instance()->addFromDefinition (*destination, lender);
}

void MIDIRouter::loadRoutes (const Tarv::BIniFile& file, const BString& lender)
{
    const MIDIAliasManager::Update aliasUpdate; // New aliases are reported together with the routes.
    // Older versions kept the names of some ports in Latin-1.
    const auto read = [&] (const BString& key)
    { return Tarv::latin1ToUtf8 (file.getString (routesSection, key)); };
    Routes loaded;
    if (file.hasKey (routesSection, "In0"))
    {
        for (int number = 0;; ++number)
        {
            const auto input = read ("In" + BString::fromInt (number));
            const auto output = read ("Out" + BString::fromInt (number));
            if (input.isEmpty() || output.isEmpty())
                break;
            loaded.push_back (std::make_unique<MIDIRoute> (input, output));
        }
    }
    else if (file.hasKey (routesSection, "Routes"))
    {
        Tarv::BXmlParser parser;
        parser.text = read ("Routes");
        const auto root = parser.text.isEmpty() ? nullptr : parser.parse();
        if (root != nullptr && root->name.equals ("MIDIRoutes", true))
            for (const auto& child : root->children)
                if (child->name.equals ("Route", true))
                    loaded.push_back (std::make_unique<MIDIRoute> (*child, lender));
    }
    else
    {
        replaceByJSON (read ("RouteList"), lender);
        return;
    }
    replaceRoutes (std::move (loaded));
}

} // namespace Tr
