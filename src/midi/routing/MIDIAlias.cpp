#include "midi/routing/MIDIAlias.h"

#include "midi/ports/MidiManagerDev.h"
#include "midi/ports/PortNames.h"
#include "midi/routing/MIDIAliasManager.h"
#include "platform/lock.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;

MIDIAlias::MIDIAlias (const BString& aliasName, int aliasDirection) :
    direction (aliasDirection),
    name (aliasName.trim())
{
}

// --- Names --------------------------------------------------------------------------------------------

BString MIDIAlias::getName() const
{
    const Lock hold (lock);
    return name;
}

BString MIDIAlias::getDevice() const
{
    const Lock hold (lock);
    return device;
}

BString MIDIAlias::getPortName() const
{
    const Lock hold (lock);
    return device.isEmpty() ? name : device;
}

BString MIDIAlias::getChoice() const
{
    const Lock hold (lock);
    return choice;
}

BString MIDIAlias::getOverruledProject() const
{
    const Lock hold (lock);
    return lent.isEmpty() ? lender : BString();
}

void MIDIAlias::setName (const BString& newName)
{
    const Lock hold (lock);
    name = newName.trim();
    if (! ownPort.equals (name, true))
        setSource (ownPort, {});
}

bool MIDIAlias::setOwnPort (const BString& displayName)
{
    const Lock hold (lock);
    return setSource (ownPort, displayName.trim());
}

bool MIDIAlias::lendDevice (const BString& newDevice, const BString& project)
{
    const Lock hold (lock);
    const auto word = toSourceValue (newDevice);
    if (word.isEmpty() || (lent.isEmpty() && lender == project))
        return false;
    lender = project;
    return setSource (lent, word);
}

bool MIDIAlias::overruleLoan()
{
    const Lock hold (lock);
    return setSource (lent, {});
}

void MIDIAlias::restoreOverruling (const BString& project)
{
    const Lock hold (lock);
    if (lent.isEmpty())
        lender = project;
}

bool MIDIAlias::endLoan()
{
    const Lock hold (lock);
    lender.clear();
    return setSource (lent, {});
}

bool MIDIAlias::setDevice (const BString& newDevice)
{
    const Lock hold (lock);
    return setSource (choice, toSourceValue (newDevice));
}

bool MIDIAlias::followDevice (const BString& newDevice)
{
    const Lock hold (lock);
    return setSource (lent.isEmpty() ? choice : lent, toSourceValue (newDevice));
}

BString MIDIAlias::toSourceValue (const BString& text) const
{
    const auto word = text.trim();
    if (word.equals (name, true))
        return {};
    return word.equals (noPersistentDeviceText, true) ? BString (noPersistentDeviceText) : word;
}

bool MIDIAlias::setSource (BString& word, const BString& next)
{
    if (word == next)
        return false;

    word = next;
    const auto& counting = ! ownPort.isEmpty() ? ownPort : ! lent.isEmpty() ? lent : choice;
    const bool isNone = counting == noPersistentDeviceText;
    device = isNone ? BString() : counting;
    setFlag (noPersistentDevice, isNone);
    setFlag (directPort, ! ownPort.isEmpty());
    if (! device.isEmpty())
        setFlag (dismissed, false);
    return true;
}

void MIDIAlias::setFlag (uint32_t bits, bool on)
{
    if (on)
        flags.fetch_or (bits);
    else
        flags.fetch_and (~bits);
}

// --- Requesters ---------------------------------------------------------------------------------------

bool MIDIAlias::addRequester (MIDIDeviceRequester* requester)
{
    return changeRequests (&MIDIAlias::requesters, requester, true);
}

bool MIDIAlias::removeRequester (MIDIDeviceRequester* requester)
{
    return changeRequests (&MIDIAlias::requesters, requester, false);
}

bool MIDIAlias::addPassiveRequester (MIDIDeviceRequester* requester)
{
    return changeRequests (&MIDIAlias::passiveRequesters, requester, true);
}

bool MIDIAlias::removePassiveRequester (MIDIDeviceRequester* requester)
{
    return changeRequests (&MIDIAlias::passiveRequesters, requester, false);
}

bool MIDIAlias::changeRequests (Requesters MIDIAlias::*kind, MIDIDeviceRequester* requester, bool add)
{
    bool isFirstOrLast = false;
    {
        const Lock hold (lock);
        auto& list = this->*kind;
        const auto place = std::find (list.begin(), list.end(), requester);
        if (requester == nullptr || add == (place != list.end()))
            return false;

        if (add)
            list.push_back (requester);
        else
            list.erase (place);
        isFirstOrLast = list.size() == (add ? 1 : 0);
    }

    // Others only need to know whether there is any requester.
    if (auto* aliases = MIDIAliasManager::getExisting(); aliases != nullptr && isFirstOrLast)
        aliases->requestsChanged();
    return true;
}

bool MIDIAlias::hasRequester (const MIDIDeviceRequester* requester) const
{
    const Lock hold (lock);
    return std::find (requesters.begin(), requesters.end(), requester) != requesters.end();
}

int MIDIAlias::countRequesters() const
{
    const Lock hold (lock);
    return static_cast<int> (requesters.size());
}

int MIDIAlias::countPassiveRequesters() const
{
    const Lock hold (lock);
    return static_cast<int> (passiveRequesters.size());
}

// --- Relations to other aliases -----------------------------------------------------------------------

bool MIDIAlias::equals (const MIDIAlias& other) const
{
    return this == &other
           || (getDirection() == other.getDirection()
               && getName().compareNatural (other.getName(), true) == 0);
}

bool MIDIAlias::matches (const MIDIAlias& other) const
{
    if (! isValid() || ! other.isValid() || getDirection() == other.getDirection())
        return false;

    const bool isDirect = hasFlag (directPort);
    if (isDirect != other.hasFlag (directPort))
        return false;

    if (isDirect)
    {
        const auto* aliases = MIDIAliasManager::getExisting();
        const auto own = getPortIndex(), partner = other.getPortIndex();
        return aliases != nullptr && own >= 0 && partner >= 0
               && aliases->findPartnerPort (own, isInput()) == partner;
    }

    const auto ownName = getName(), partner = partnerName (ownName);
    return baseName (partner.isEmpty() ? ownName : partner).equals (baseName (other.getName()), true);
}

MIDIAlias* MIDIAlias::resolve()
{
    const auto portName = getDevice();
    if (portName.isEmpty())
        return nullptr;
    return hasFlag (directPort) ? this : MIDIAliasManager::instance()->findAlias (portName, getDirection());
}

void MIDIAlias::bindToPort (MidiManagerDev* entry, int index, int32_t family)
{
    port.store (entry);
    portIndex.store (index);
    familyCode.store (family);
}

bool MIDIAlias::isPluggedIn() const
{
    const auto* entry = getPort();
    return entry != nullptr && ! entry->getState()->isUnplugged();
}

// --- Texts --------------------------------------------------------------------------------------------

BString MIDIAlias::toString() const
{
    const auto* type = isInput() ? "IN " : isValid() ? "OUT" : "(invalid)";
    return BString::format ("%s \"%s\"", type, getName().c_str());
}

BString MIDIAlias::describe() const
{
    const auto* type = isInput() ? "IN " : isValid() ? "OUT" : " (invalid)";
    const bool isDirect = hasFlag (directPort);
    auto text = BString::format ("MIDIAlias %s%s \"%s\"", type, isDirect ? " device" : "", getName().c_str());
    if (const auto portName = getDevice(); ! isDirect && ! portName.isEmpty())
        text += " --> " + portName.quoted();
    return text;
}

} // namespace Tr
