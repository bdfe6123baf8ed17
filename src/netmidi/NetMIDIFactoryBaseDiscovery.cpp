#include "foundation/ErrorMessageCallback.h"
#include "netmidi/NetMIDIFactoryBase.h"

#include <algorithm>

// What a report about a peer means: which device it is about, and what changed.

namespace Tr
{

using Tarv::BNetAddress;
using Tarv::BString;

// Which device a report is about.
struct NetMIDIFactoryBase::Report
{
    Device device;
    Device displaced;         // Another name answers at its address now.
    bool isNew = false;       // The device was made for this report...
    bool isElsewhere = false; // ...or is a known one that came back at another address...
    bool isSecond = false;    // ...or waits beside a present one that has its name.
};

namespace
{

// The first device of the list that is not deleted and fits.
template <typename Condition>
std::shared_ptr<NetMIDIDeviceBase> findIn (const std::vector<std::shared_ptr<NetMIDIDeviceBase>>& list,
                                           Condition&& condition)
{
    const auto found =
        std::find_if (list.begin(), list.end(),
                      [&] (const auto& device) { return ! device->deleted && condition (*device); });
    return found == list.end() ? nullptr : *found;
}

const BNetAddress* firstAddress (const NetMIDIDeviceIdentity& identity)
{
    return identity.addresses.isEmpty() || ! identity.addresses[0].isIP() ? nullptr : &identity.addresses[0];
}

} // namespace

// --- Objects ------------------------------------------------------------------------------------------

bool NetMIDIFactoryBase::isFull() const
{
    const auto isLive = [] (const Device& device) { return ! device->deleted; };
    return std::count_if (devices.begin(), devices.end(), isLive)
               + std::count_if (duplicates.begin(), duplicates.end(), isLive)
           >= mostDevices;
}

// Whoever is absent for the longest time, else whoever asks to be let in and has not repeated it for longest:
// one datagram is enough to ask, in any name.
NetMIDIFactoryBase::Device NetMIDIFactoryBase::findDispensable() const
{
    const auto isAsking = [this] (const NetMIDIDeviceBase& device)
    { return scopeMode == byLocalEndpoint && (device.isConnecting() || device.isAwaitingAcceptance()); };
    const auto rank = [&] (const NetMIDIDeviceBase& device)
    { return std::pair (isAsking (device), device.lastSeenTime.load()); };
    Device first;
    for (const auto& device : devices)
        if (! device->deleted && ! device->manual && ! device->isConnected()
            && (isAsking (*device) || (! device->present && ! device->isConnecting()))
            && (first == nullptr || rank (*device) < rank (*first)) && ! device->isWanted())
            first = device;
    return first;
}

// Calls `find`, with `lock` held, until it has a device. When there are too many to make another one, the
// one that is needed least makes room. False when all are needed.
template <typename Find>
bool NetMIDIFactoryBase::findWithRoom (Find&& find)
{
    for (;;)
    {
        Device leaving;
        {
            const std::lock_guard hold (lock);
            if (find())
                return true;
            leaving = findDispensable();
        }
        if (leaving == nullptr)
        {
            if (! isFullReported.exchange (true))
                Tarv::logWarning ("%s: too many devices, new ones are ignored.", familyName().c_str());
            return false;
        }
        if (leaving->present) // Without a word: a refusal would make him give up, or reach somebody else.
            leaving->disconnect (true, NetMIDIDeviceBase::outOfResources, {});
        leaving->markDeleted();
    }
}

// Null when there are too many.
NetMIDIFactoryBase::Device NetMIDIFactoryBase::obtainDevice (Devices& list,
                                                             const NetMIDIDeviceIdentity& remote,
                                                             const NetMIDIDeviceIdentity& local)
{
    if (isFull())
        return nullptr;

    // Whoever holds one may be about to let its peer in.
    const auto withdrawn =
        std::find_if (devices.begin(), devices.end(),
                      [] (const Device& device)
                      { return device->deleted && device->isReusable && device.use_count() == 1; });
    Device device;
    if (withdrawn == devices.end())
        device = createDevice();
    else
    {
        device = *withdrawn;
        devices.erase (withdrawn);
    }
    list.push_back (device); // The user is asked about the first one that waits, and that shall not change.
    device->setIdentity (remote, local);
    return device;
}

// --- Matching -----------------------------------------------------------------------------------------

NetMIDIFactoryBase::Device
NetMIDIFactoryBase::matchDiscoveredIdentity (const NetMIDIDeviceIdentity& remote,
                                             const NetMIDIDeviceIdentity& local) const
{
    const auto visibleName = remote.getVisibleName();
    const auto localName = scopeMode == byLocalEndpoint ? local.getVisibleName() : BString();
    const auto hasName = [&] (const NetMIDIDeviceBase& device)
    { return ! device.manual && device.remote.getVisibleName() == visibleName; };

    Device found;
    if (! remote.instanceId.isEmpty())
        found = findIn (devices,
                        [&] (const auto& device)
                        {
                            return hasName (device) && device.remote.instanceId == remote.instanceId
                                   && (localName.isEmpty() || device.local.getVisibleName() == localName);
                        });
    if (found == nullptr && scopeMode == byNameOrAddress)
        found = findIn (devices, [&] (const auto& device)
                        { return hasName (device) && device.remote.sharesAddress (remote.addresses); });
    return found;
}

NetMIDIFactoryBase::Device NetMIDIFactoryBase::findDuplicate (const NetMIDIDeviceIdentity& remote) const
{
    const auto name = remote.getPlainName();
    const auto* address = firstAddress (remote);
    if (auto same = findIn (duplicates,
                            [&] (const auto& device)
                            {
                                return device.remote.goesBy (name)
                                       && (address == nullptr || device.remote.addresses.contains (*address));
                            }))
        return same;
    if (address != nullptr && address->isLoopback())
        return nullptr;
    return findIn (duplicates,
                   [&] (const auto& device) { return ! device.manual && device.remote.goesBy (name); });
}

// False when a new device is needed and there are too many.
bool NetMIDIFactoryBase::findReported (bool isPresent, const NetMIDIDeviceIdentity& remote,
                                       const NetMIDIDeviceIdentity& local, Report& report)
{
    report = {};
    report.device = matchDiscoveredIdentity (remote, local);
    if (report.device != nullptr)
        return true;

    const auto makeNew = [&] (Devices& list)
    {
        report.device = obtainDevice (list, remote, local);
        report.isNew = true;
        return report.device != nullptr;
    };
    if (scopeMode != byNameOrAddress)
        return makeNew (devices);

    const auto* address = firstAddress (remote);
    const auto isAtAddress = [&] (const NetMIDIDeviceBase& device)
    { return address != nullptr && device.remote.addresses.contains (*address); };
    report.device =
        findIn (devices, [&] (const auto& device) { return device.manual && isAtAddress (device); });
    if (report.device != nullptr)
        return true;

    if (isPresent)
        report.displaced = findIn (devices,
                                   [&] (const auto& device)
                                   {
                                       return ! device.manual && isAtAddress (device)
                                              && (remote.instanceId.isEmpty()
                                                  || device.remote.instanceId == remote.instanceId);
                                   });
    if (report.displaced != nullptr && report.displaced->isConnected())
    {
        report.device = std::move (report.displaced); // The peer that plays there has a new name.
        return true;
    }
    if (report.displaced != nullptr && ! report.displaced->present)
        report.displaced = nullptr;

    const auto name = remote.getPlainName();
    const auto known =
        findIn (devices, [&] (const auto& device) { return ! device.manual && device.remote.goesBy (name); });
    if (isPresent && known != nullptr)
    {
        report.isElsewhere = ! known->present || known == report.displaced;
        report.isSecond = ! report.isElsewhere;
        report.device = report.isSecond ? findDuplicate (remote) : known;
        return report.device != nullptr || makeNew (duplicates);
    }
    if (address == nullptr && known != nullptr)
    {
        report.device = known;
        return true;
    }
    return makeNew (devices);
}

// --- Reports ------------------------------------------------------------------------------------------

NetMIDIFactoryBase::Device NetMIDIFactoryBase::updateDiscoveredDevice (bool isPresent,
                                                                       const NetMIDIDeviceIdentity& reported,
                                                                       const NetMIDIDeviceIdentity& local,
                                                                       bool tell)
{
    auto remote = reported;
    if (remote.getVisibleName().isEmpty())
        remote.name = remote.firstAddressText (defaultPort); // as setIdentity names it

    const ChangeBatch batch (*this);
    Report report;
    if (! findWithRoom ([&] { return findReported (isPresent, remote, local, report); }))
        return nullptr;

    auto& device = *report.device;
    if (report.isNew)
        notifyChanged (false);
    if (report.displaced != nullptr)
    {
        report.displaced->reportPresence (false);
        notifyChanged (true);
    }
    if (report.isElsewhere)
        device.setAddresses (remote.addresses);

    if (report.isSecond)
    {
        device.lastSeenTime = now();
        device.reportPresence (true);
        notifyChanged (true);
    }
    else if (isPresent)
        followReport (device, remote, report.isNew, tell);
    else if (device.present && ! device.deleted)
    {
        device.reportPresence (false);
        notifyDeviceAdded (device, tell);
    }
    return report.device;
}

// Brings a device in line with what its peer says of itself.
void NetMIDIFactoryBase::followReport (NetMIDIDeviceBase& device, const NetMIDIDeviceIdentity& remote,
                                       bool appeared, bool tell)
{
    const NetMIDIDeviceBase::ChangeBatch batch (device);
    const auto old = device.getRemote();
    const auto oldVisible = old.getVisibleName();
    const auto newVisible = device.manual ? oldVisible : remote.getVisibleName(); // The user has named it.
    const auto newName = remote.getPlainName().isEmpty() ? newVisible : remote.getPlainName();
    const auto newDisplay = newVisible == newName ? BString() : newVisible;
    const bool isRenamed = oldVisible != newVisible;

    NetMIDIDeviceBase::NameChangeState names;
    if (isRenamed)
    {
        Tarv::logInfo ("%s: name change to '%s'", oldVisible.c_str(), newVisible.c_str());
        device.beginNameChange (names);
    }
    if (device.deleted || ! device.present)
    {
        device.reportPresence (true);
        if (device.shouldExpose())
            notifyChanged (true);
        appeared = true;
    }
    if (! old.sameAddresses (remote.addresses))
    {
        Tarv::logInfo ("%s: new IP address(es): %s", newVisible.c_str(), remote.addressesToString().c_str());
        device.setAddresses (remote.addresses);
    }
    if (old.hostName != remote.hostName)
        Tarv::logInfo ("%s: hostname changed: '%s' -> '%s'", newVisible.c_str(), old.hostName.c_str(),
                       remote.hostName.c_str());
    if (old.hostName != remote.hostName || old.name != newName || old.displayName != newDisplay)
    {
        {
            const std::lock_guard hold (lock);
            device.remote.hostName = remote.hostName;
            device.remote.name = newName;
            device.remote.displayName = newDisplay;
        }
        device.markShownChanged();
    }
    if (isRenamed)
        device.endNameChange (names);
    device.lastSeenTime = now();
    notifyDeviceAdded (device, appeared && tell);
}

// --- Rounds -------------------------------------------------------------------------------------------

void NetMIDIFactoryBase::finishDiscoveryRound (bool beginRound)
{
    expireDevices();
    if (beginRound)
        discoveryRoundStart = now();
    settleDuplicates();
}

// After a pause of discovery nobody could answer: then the first round lets nobody vanish.
void NetMIDIFactoryBase::expireDevices()
{
    const auto time = now();
    if (discoveryRoundStart == 0 || time - discoveryRoundStart > vanishTimeout)
        return;

    Devices silent, listed;
    {
        const std::lock_guard hold (lock);
        silent = duplicates;
        listed = devices;
    }
    silent.insert (silent.end(), listed.begin(), listed.end());
    std::erase_if (silent,
                   [&] (const Device& device)
                   {
                       const auto lastReport =
                           std::max (device->lastSeenTime.load(), device->discoveredTime.load());
                       return device->deleted || ! device->present || time - lastReport <= vanishTimeout;
                   });
    for (const auto& device : silent)
        device->reportPresence (false);
    if (! silent.empty())
        notifyChanged (true);
}

NetMIDIFactoryBase::Device NetMIDIFactoryBase::findTwin (const NetMIDIDeviceBase& duplicate) const
{
    const auto name = duplicate.remote.getPlainName();
    const auto instanceId = duplicate.remote.instanceId;
    const auto localName = scopeMode == byLocalEndpoint ? duplicate.local.getVisibleName() : BString();
    return findIn (devices,
                   [&] (const auto& device)
                   {
                       return ! device.manual
                              && (device.remote.getPlainName().equals (name, true)
                                  || device.remote.getVisibleName().equals (name, true))
                              && (instanceId.isEmpty() || device.remote.instanceId == instanceId)
                              && (localName.isEmpty() || device.local.getVisibleName() == localName);
                   });
}

// A second peer takes the place of the first when that has gone, and becomes a device of its own when both
// stay.
void NetMIDIFactoryBase::settleDuplicates()
{
    const ChangeBatch batch (*this);
    const auto time = now();
    const auto hasStayed = [&] (const NetMIDIDeviceBase& device)
    { return device.discoveredTime != 0 && time - device.discoveredTime > vanishTimeout + 10; };

    Devices waiting;
    {
        const std::lock_guard hold (lock);
        waiting.assign (duplicates.rbegin(), duplicates.rend());
    }
    for (const auto& duplicate : waiting)
    {
        Device replaced;
        bool isDevice = false;
        {
            const std::lock_guard hold (lock);
            const auto place = std::find (duplicates.begin(), duplicates.end(), duplicate);
            if (place == duplicates.end())
                continue; // Another thread has settled it.

            const bool hasGone = duplicate->deleted || (! duplicate->present && ! duplicate->isConnected());
            const auto twin = hasGone ? nullptr : findTwin (*duplicate);
            if (twin != nullptr && twin->present && ! (hasStayed (*duplicate) && hasStayed (*twin)))
                continue;

            if (twin != nullptr && ! twin->present)
                replaced = twin;
            isDevice = ! hasGone && replaced == nullptr;
            duplicates.erase (place);
            devices.push_back (duplicate);
        }
        if (replaced != nullptr)
            replaced->adoptFrom (*duplicate);
        if (! isDevice)
            duplicate->markDeleted();
        notifyChanged (true);
    }
}

// --- Devices that the user names ----------------------------------------------------------------------

NetMIDIFactoryBase::Device NetMIDIFactoryBase::addManualDevice (const BNetAddress& address,
                                                                const BString& name,
                                                                const BString& displayName)
{
    const auto target = address.isIP() && address.port() != 0 ? address : BNetAddress (address, defaultPort);
    if (! target.hasAddress() || target.port() == 0)
        return nullptr;

    const ChangeBatch batch (*this);
    NetMIDIDeviceIdentity remote;
    remote.name = name.trim().isEmpty() ? target.toDisplayString (defaultPort) : name.trim();
    remote.displayName = displayName.trim() == remote.name ? BString() : displayName.trim();
    remote.addresses.add (target);
    const auto visibleName = remote.getVisibleName();

    Device device;
    bool isNew = false;
    if (! findWithRoom (
            [&]
            {
                device = findDeviceByAddress (target, {});
                isNew = device == nullptr;
                if (isNew)
                    device = obtainDevice (devices, remote, {});
                return device != nullptr;
            }))
        return nullptr;

    const auto oldVisibleName = device->getRemote().getVisibleName();
    if (! isNew && device->manual && oldVisibleName == visibleName)
    {
        Tarv::logInfo ("The manual device at %s already exists.", target.toDisplayString (0).c_str());
        return device;
    }

    const NetMIDIDeviceBase::ChangeBatch deviceBatch (*device);
    NetMIDIDeviceBase::NameChangeState names;
    const bool isRenamed = oldVisibleName != visibleName;
    if (isRenamed)
        device->beginNameChange (names);
    if (! isNew)
    {
        const std::lock_guard hold (lock);
        device->remote.name = remote.name;
        device->remote.displayName = remote.displayName;
        device->remote.addresses = remote.addresses;
    }
    if (! device->manual && device->supportsManualAddress())
        device->setManual();
    if (isRenamed)
        device->endNameChange (names);
    device->markShownChanged();
    device->connectWanted = device->connectWanted || isNew;
    notifyChanged (false);
    return device;
}

NetMIDIFactoryBase::Device NetMIDIFactoryBase::addRememberedDevice (const BString& name,
                                                                    const BString& instanceId,
                                                                    const BString& hostName,
                                                                    const BString& localName)
{
    if (name.isEmpty())
        return nullptr;

    NetMIDIDeviceIdentity remote, local;
    remote.displayName = name;
    remote.instanceId = instanceId;
    remote.hostName = hostName;
    local.displayName = localName;

    const ChangeBatch batch (*this);
    Device device;
    if (! findWithRoom (
            [&]
            {
                device = findDeviceByNameAndInstanceId (name, instanceId,
                                                        scopeMode == byLocalEndpoint ? localName : BString());
                if (device == nullptr)
                    device = obtainDevice (devices, remote, local);
                return device != nullptr;
            }))
        return nullptr;
    notifyChanged (false);
    return device;
}

} // namespace Tr
