#include "midi2/MIDICIPropertyExchangeData.h"

#include <set>
#include <utility>

namespace Tr
{

using Tarv::BString;
using Tarv::BVar;

namespace
{

constexpr auto deviceInfo = "DeviceInfo", resourceList = "ResourceList";

// Each element is one byte of the number, 0 to 127.
BVar toByteArray (uint32_t number, int byteCount, bool lowestFirst)
{
    auto array = BVar::makeArray();
    for (int i = 0; i < byteCount; ++i)
        array.asArray().add (
            BVar (static_cast<int> (number >> 8 * (lowestFirst ? i : byteCount - 1 - i) & 0x7F)));
    return array;
}

uint32_t fromByteArray (const BVar& value, int byteCount, uint32_t dflt, bool lowestFirst)
{
    const auto& elements = value.getElements();
    if (! value.isArray() || elements.size() < byteCount)
        return dflt;
    uint32_t number = 0;
    for (int i = 0; i < byteCount; ++i)
    {
        const auto& element = elements[i];
        if (element.getType() != BVar::Int || element.getInt() < 0 || element.getInt() > 127)
            return dflt;
        number |= static_cast<uint32_t> (element.getInt()) << 8 * (lowestFirst ? i : byteCount - 1 - i);
    }
    return number;
}

} // namespace

MIDICIPropertyExchangeData::~MIDICIPropertyExchangeData()
{
    const auto tellEnd = [this] (Listener& listener) { listener.dataDestroyed (*this); };
    listeners.callNewestFirst (tellEnd);
    listenersOfAll().callNewestFirst (tellEnd);
}

Tarv::ListenerList<MIDICIPropertyExchangeData::Listener>& MIDICIPropertyExchangeData::listenersOfAll()
{
    static auto& all = *new Tarv::ListenerList<Listener>;
    return all;
}

// --- Notices --------------------------------------------------------------------------------------------

template <typename Call>
void MIDICIPropertyExchangeData::tell (bool& isPending, Call&& call)
{
    if (! std::exchange (isPending, false))
        return;
    const auto tellOne = [&] (Listener& listener) { (listener.*call) (*this); };
    listeners.callNewestFirst (tellOne);
    listenersOfAll().callNewestFirst (tellOne);
}

MIDICIPropertyExchangeData::Batch::~Batch()
{
    if (--data.depth > 0)
        return;
    data.tell (data.capabilitiesPending, &Listener::capabilitiesChanged);
    data.tell (data.propertiesPending, &Listener::propertiesChanged);
    data.tell (data.deviceInfoPending, &Listener::deviceInfoChanged);
}

void MIDICIPropertyExchangeData::noteDeviceInfo()
{
    propertiesPending = deviceInfoPending = true;
}

void MIDICIPropertyExchangeData::setMaxRequests (int count)
{
    const Batch batch (*this);
    capabilitiesPending = capabilitiesPending || maxRequests != count;
    maxRequests = count;
}

// --- Resources ------------------------------------------------------------------------------------------

void MIDICIPropertyExchangeData::setProperty (const BString& name, const BVar& value)
{
    const Batch batch (*this);
    properties.setMember (name, value);
    if (name == deviceInfo)
    {
        fillDeviceInfoDefaults();
        noteDeviceInfo();
        return;
    }
    propertiesPending = true;
    if (name == resourceList && isRemote)
        prune (value);
}

bool MIDICIPropertyExchangeData::setPropertyOfPeer (const BString& name, const BVar& value, size_t textLength)
{
    const auto nameLength = [] (const BString& text) { return static_cast<size_t> (text.length()); };
    size_t sum = nameLength (name) + textLength;
    for (const auto& [other, length] : peerTexts)
        sum += other == name ? 0 : nameLength (other) + length;
    if (sum > maxPeerText)
        return false;
    peerTexts[name] = textLength;
    setProperty (name, value);
    return true;
}

bool MIDICIPropertyExchangeData::setProperties (const BVar& value)
{
    if (! value.isObject())
        return false;
    const Batch batch (*this);
    const BVar oldInfo = properties.getMember (deviceInfo);
    properties = value;
    peerTexts.clear();
    if (properties.getMember (deviceInfo).isObject())
    {
        fillDeviceInfoDefaults();
        noteDeviceInfo();
    }
    else if (oldInfo.isObject())
        properties.setMember (deviceInfo, oldInfo);
    propertiesPending = true;
    return true;
}

void MIDICIPropertyExchangeData::prune (const BVar& list)
{
    std::set<BString> named{ resourceList };
    if (list.isArray())
        for (const auto& element : list.getElements())
            if (element.isObject())
                named.insert (element.getMember ("resource").getText());
    for (int i = properties.getCount() - 1; i >= 0; --i)
        if (! named.contains (properties.getNames()[i]))
            properties.removeAt (i);
}

BString MIDICIPropertyExchangeData::friendlyName() const
{
    return properties.getMember ("X-FriendlyName").getText();
}

// --- DeviceInfo -----------------------------------------------------------------------------------------

BString MIDICIPropertyExchangeData::deviceInfoText (const BString& member) const
{
    return properties.getMember (deviceInfo).getMember (member).getText();
}

void MIDICIPropertyExchangeData::setDeviceInfoMember (const BString& member, const BVar& value)
{
    const Batch batch (*this);
    // A peer may have stored something else than an object.
    auto info = properties.getMember (deviceInfo);
    if (! info.isObject())
        info = BVar::makeObject();
    info.setMember (member, value);
    properties.setMember (deviceInfo, info);
    noteDeviceInfo();
}

void MIDICIPropertyExchangeData::setDeviceInfoText (const BString& member, const BString& text)
{
    setDeviceInfoMember (member, text);
}

void MIDICIPropertyExchangeData::setDeviceInfoNumber (const BString& member, uint32_t number, int byteCount,
                                                      bool lowestFirst)
{
    setDeviceInfoMember (member, toByteArray (number, byteCount, lowestFirst));
}

void MIDICIPropertyExchangeData::fillDeviceInfoDefaults()
{
    if (! properties.getMember (deviceInfo).isObject())
        return;
    const Batch batch (*this);
    for (const char* member : { "manufacturer", "family", "model", "version" })
        if (deviceInfoText (member).isEmpty())
            setDeviceInfoText (member, "(unknown)");
}

void MIDICIPropertyExchangeData::readIdentity (CIIdentity& identity) const
{
    const auto& info = properties.getMember (deviceInfo);
    const auto read = [&] (const char* member, int byteCount, uint32_t dflt, bool lowestFirst)
    { return fromByteArray (info.getMember (member), byteCount, dflt, lowestFirst); };
    identity.manufacturer = read ("manufacturerId", 3, identity.manufacturer, false);
    identity.family = static_cast<uint16_t> (read ("familyId", 2, identity.family, true));
    identity.model = static_cast<uint16_t> (read ("modelId", 2, identity.model, true));
    identity.version = read ("versionId", 4, identity.version, true);
}

void MIDICIPropertyExchangeData::writeIdentity (const CIIdentity& identity)
{
    if (! properties.getMember (deviceInfo).isObject())
        return;
    const Batch batch (*this);
    setDeviceInfoNumber ("manufacturerId", identity.manufacturer, 3, false);
    setDeviceInfoNumber ("familyId", identity.family, 2, true);
    setDeviceInfoNumber ("modelId", identity.model, 2, true);
    setDeviceInfoNumber ("versionId", identity.version, 4, true);
}

} // namespace Tr
