#include "foundation/BVar.h"
#include "foundation/CompareText.h"
#include "midi/routing/MIDIAliasManager.h"
#include "midi/virtual/ZMIDIFactory.h"
#include "netmidi/NetMIDIDeviceBase.h"
#include "netmidi/NetMIDIFactoryBase.h"
#include "netmidi/NetMIDIPersistence.h"

#include <algorithm>

// The names of a device, of its ports and in the settings, and what a change of name takes along.

namespace Tr
{

using Tarv::BNetAddress;
using Tarv::BString;

BString NetMIDIDeviceBase::getVisibleName() const
{
    return getRemote().getVisibleName();
}

BString NetMIDIDeviceBase::getLocalDisplayName() const
{
    const std::lock_guard hold (lock);
    const auto localName = local.getVisibleName();
    return qualifiedName && ! localName.isEmpty() ? localName + ":" + remote.getVisibleName()
                                                  : remote.getVisibleName();
}

BString NetMIDIDeviceBase::getFamilyName() const
{
    return factory != nullptr ? factory->familyName() : BString();
}

BString NetMIDIDeviceBase::getPersistentId() const
{
    const auto withoutDots = [] (const BString& text) { return text.replaceAll (".", "_"); };
    const std::lock_guard hold (lock);
    const auto id = (factory != nullptr ? withoutDots (getFamilyName()) : "netmidi") + "."
                    + withoutDots (remote.getVisibleName());
    return remote.instanceId.isEmpty() ? id : id + "." + withoutDots (remote.instanceId);
}

BString NetMIDIDeviceBase::describe() const
{
    const std::lock_guard hold (lock);
    const auto* existence = deleted ? "deleted" : manual ? "manual" : present ? "exists" : "does not exist";
    return BString::format ("%s '%s' [%s, %s%s, %s]", getFamilyName().c_str(),
                            remote.getVisibleName().c_str(), remote.firstAddressText (defaultPort()).c_str(),
                            existence, exposed ? ", exposed to MIDI" : "", statusText.c_str());
}

// --- Ports --------------------------------------------------------------------------------------------

BString NetMIDIDeviceBase::getPortBaseName() const
{
    const std::lock_guard hold (lock);
    return portBaseName.isEmpty() ? remote.getVisibleName() : portBaseName;
}

BString NetMIDIDeviceBase::getPortName (bool isInput) const
{
    const std::lock_guard hold (lock);
    return factory != nullptr ? factory->getPortNamePrefix (isInput) + getPortBaseName() : getPortBaseName();
}

BString NetMIDIDeviceBase::getPortIdentifier() const
{
    const std::lock_guard hold (lock);
    BString id = factory != nullptr ? factory->protocolId() : "";
    id += "|";
    if (manual)
        id += remote.firstAddressText (0) + "|";
    else if (! remote.instanceId.isEmpty())
        id += remote.instanceId + "|";
    return id + remote.getVisibleName();
}

BString NetMIDIDeviceBase::getVirtualPortBaseName()
{
    auto portName = getPortBaseName();
    callListeners (
        [&] (Listener& listener)
        {
            listener.adjustPortName (*this, portName);
            return true;
        });
    return portName;
}

MIDIAlias* NetMIDIDeviceBase::findPortAlias (bool isInput) const
{
    return MIDIAliasManager::instance()->findAlias (getPortName (isInput),
                                                    isInput ? MIDIAlias::input : MIDIAlias::output, true);
}

MIDIAlias* NetMIDIDeviceBase::findVirtualPortAlias (bool isInput, bool create)
{
    return MIDIAliasManager::instance()->findAlias (
        ZMIDIFactory::makePortName (isInput, getVirtualPortBaseName()),
        isInput ? MIDIAlias::input : MIDIAlias::output, create);
}

// --- A change of name ---------------------------------------------------------------------------------

void NetMIDIDeviceBase::beginNameChange (NameChangeState& state)
{
    beginChanges();
    state.remembered = isWanted();
    forget();
    holdRoutes (autoRouteHolder, {});
    holdRoutes (virtualRouteHolder, {});
    state.oldPortName = getVirtualPortBaseName();
    state.oldVisibleName = getRemote().getVisibleName();
}

void NetMIDIDeviceBase::endNameChange (const NameChangeState& state)
{
    updateExposure();
    checkConnection();
    if (state.remembered)
        factory->getPersistence()->remember (*this);
    updateStatus();
    markChanged (shownChanged | portsChanged);
    if (! state.oldPortName.isEmpty() && state.oldPortName != getVirtualPortBaseName())
        removeVirtualPort (state.oldVisibleName, state.oldPortName);
    endChanges();
}

void NetMIDIDeviceBase::setDisplayName (const BString& displayName)
{
    if (getRemote().displayName == displayName)
        return;

    NameChangeState names;
    beginNameChange (names);
    {
        const std::lock_guard hold (lock);
        remote.displayName = displayName;
    }
    endNameChange (names);
}

void NetMIDIDeviceBase::setInstanceId (const BString& id)
{
    const ChangeBatch batch (*this);
    const std::lock_guard hold (lock);
    if (remote.instanceId == id)
        return;
    remote.instanceId = id;
    updateStatus();
    markChanged (shownChanged);
}

// --- Settings -----------------------------------------------------------------------------------------

bool NetMIDIDeviceBase::saveProperties (Tarv::BVar& object) const
{
    const std::lock_guard hold (lock);
    const auto add = [&] (const char* member, const BString& text)
    {
        if (! text.isEmpty())
            object.setMemberString (member, text);
    };

    if (manual)
        object.setMemberBool ("Manual", true);
    object.setMemberString ("Name", remote.getPlainName());
    object.setMemberString ("IP", remote.firstAddressText (defaultPort()));
    if (remote.displayName != remote.name)
        add ("DisplayName", remote.displayName);
    add ("InstanceId", remote.instanceId);
    if (factory != nullptr && factory->scopeMode == NetMIDIFactoryBase::byLocalEndpoint)
        add ("LocalDisplayName", local.displayName);
    return true;
}

bool NetMIDIDeviceBase::loadProperties (const Tarv::BVar& object)
{
    const ChangeBatch batch (*this);
    setDisplayName (object.getMember ("DisplayName").getText().trim());
    setInstanceId (object.getMember ("InstanceId").getText().trim());
    return true;
}

// --- Comparison ---------------------------------------------------------------------------------------

int NetMIDIDeviceBase::compareOrder (const NetMIDIDeviceBase* other) const
{
    if (other == nullptr)
        return -1;

    // The same rule whichever families the two belong to, or a sorted list would have no order.
    const auto a = getRemote(), b = other->getRemote();
    const auto compare = [] (const BString& x, const BString& y)
    { return Tarv::compareChars (x.c_str(), y.c_str(), true); };
    if (const int order = compare (a.getVisibleName(), b.getVisibleName()); order != 0)
        return order;
    if (const int order = compare (a.instanceId, b.instanceId); order != 0)
        return order;
    if (const int order = compare (getLocal().getVisibleName(), other->getLocal().getVisibleName());
        order != 0)
        return order;

    const auto first = [] (const NetMIDIDeviceIdentity& identity)
    { return identity.addresses.isEmpty() ? BNetAddress() : identity.addresses[0]; };
    return first (a).comparePreference (first (b));
}

bool NetMIDIDeviceBase::sameDevice (const NetMIDIDeviceBase& other) const
{
    const auto a = getRemote(), b = other.getRemote();
    const auto isEither = [&] (NetMIDIFactoryBase::ScopeMode scope)
    {
        return (factory != nullptr && factory->scopeMode == scope)
               || (other.factory != nullptr && other.factory->scopeMode == scope);
    };
    const bool hasSameName = a.getVisibleName().equals (b.getVisibleName(), true);

    if (! manual && isEither (NetMIDIFactoryBase::byLocalEndpoint))
        return hasSameName && a.instanceId == b.instanceId
               && getLocal().getVisibleName().equals (other.getLocal().getVisibleName(), true);
    if (! manual && isEither (NetMIDIFactoryBase::byInstanceId))
        return hasSameName && a.instanceId == b.instanceId;

    const auto isAmongOthers = [&] (const BNetAddress& address)
    {
        return std::any_of (b.addresses.begin(), b.addresses.end(),
                            [&] (const BNetAddress& candidate) { return candidate.sameHost (address); });
    };
    if (! a.addresses.isEmpty() && ! b.addresses.isEmpty()
        && (a.addresses.size() != b.addresses.size()
            || ! std::all_of (a.addresses.begin(), a.addresses.end(), isAmongOthers)))
        return false;
    return hasSameName && (a.instanceId.isEmpty() || b.instanceId.isEmpty() || a.instanceId == b.instanceId);
}

} // namespace Tr
