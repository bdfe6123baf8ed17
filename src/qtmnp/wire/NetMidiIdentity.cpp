#include "qtmnp/wire/NetMidiIdentity.h"

#include "foundation/InstanceId.h"
#include "foundation/ProductName.h"
#include "foundation/Utf8.h"
#include "foundation/net/BHostName.h"
#include "foundation/system/OSVersion.h"
#include "foundation/system/SystemLocale.h"
#include "netmidi/settings/LegacyNetSuffix.h"
#include "platform/lock.h"
#include "platform/system.h"

#include <algorithm>
#include <cstring>

namespace Tr
{

using Tarv::BString;

namespace
{

// In the order in which they are transmitted.
constexpr BString NetMidiIdentity::*texts[] = { &NetMidiIdentity::name,       &NetMidiIdentity::app,
                                                &NetMidiIdentity::appVersion, &NetMidiIdentity::id,
                                                &NetMidiIdentity::locale,     &NetMidiIdentity::host,
                                                &NetMidiIdentity::device,     &NetMidiIdentity::os,
                                                &NetMidiIdentity::osVersion };

BString withoutNone (const BString& text)
{
    return text.equals ("(none)", true) ? BString() : text;
}

Mutex hostNameLock;
BString hostName GUARDED_BY (hostNameLock);

} // namespace

void NetMidiIdentity::init (const BString& newName, const BString& newApp, const BString& newVersion)
{
    clear();
    name = newName;
    app = newApp;
    appVersion = newVersion;
}

void NetMidiIdentity::clear()
{
    *this = {};
}

void NetMidiIdentity::fillLocal()
{
    name = host = cachedLocalHostName();
    app = Tarv::productName;
    appVersion = TARV_VERSION;
    device.clear();
    id = getProductInstanceId();
    os = platform::updateSystemName();
    osVersion = Tarv::getOSVersionString();
    const auto language = Tarv::getSystemLocaleName();
    locale = language + "/" + language;
}

int NetMidiIdentity::serialize (uint8_t* buffer, int size) const
{
    int used = 0;
    for (const auto text : texts)
    {
        const auto length = (this->*text).length();
        if (length + used >= size)
            break;
        std::memcpy (buffer + used, (this->*text).c_str(), static_cast<size_t> (length) + 1);
        used += length + 1;
    }
    return used;
}

int NetMidiIdentity::parse (const uint8_t* bytes, int length)
{
    int used = 0;
    for (const auto text : texts)
    {
        const auto* const end = std::find (bytes + used, bytes + length, 0);
        const auto size = static_cast<int> (end - (bytes + used));
        this->*text = Tarv::cleanUtf8 (bytes + used, size);
        used = std::min (used + size + 1, length);
    }
    name = stripLegacyNetSuffix (name);
    return used;
}

bool NetMidiIdentity::operator== (const NetMidiIdentity& other) const
{
    return std::all_of (std::begin (texts), std::end (texts),
                        [&] (auto text) { return this->*text == other.*text; })
           && address == other.address;
}

bool NetMidiIdentity::matchesName (const BString& text) const
{
    if (text.isEmpty())
        return false;
    if (text == host)
        return true;
    if (! device.isEmpty() || ! host.isEmpty())
        return false;

    // What older programs stored for a peer that sends neither a device nor a host name.
    return (text.endsWith ("'" + name + "'") && text.indexOf (" on ") < 0) || text == name
           || text.startsWith ((name + " (").c_str()) || text.startsWith ((name + " on ").c_str());
}

BString NetMidiIdentity::describe() const
{
    BString line;
    if (! device.isEmpty())
    {
        line += "device:" + device + " ";
        if (! host.isEmpty())
            line += "(" + host + ") ";
    }
    if (! app.isEmpty())
        line += "app:" + (appVersion.isEmpty() ? app : app + " " + appVersion).quoted() + " ";
    else if (! appVersion.isEmpty())
        line += "appVersion:" + appVersion + " ";
    if (! id.isEmpty())
        line += "id:" + id + " ";
    if (! os.isEmpty())
        line += "os:" + os + " " + osVersion;
    else if (! osVersion.isEmpty())
        line += "osVersion:" + osVersion;
    return line.trim();
}

bool NetMidiIdentity::isTarvBox() const
{
    return device.startsWith ("TarvBox");
}

BString NetMidiIdentity::getLocationText() const
{
    auto text = withoutNone (device);
    if (! isTarvBox())
    {
        const auto shown = withoutNone (host);
        if (! shown.isEmpty() && ! shown.equals (name, true) && ! name.equals (shown + legacyNetSuffix, true))
            text += " '" + shown + "'";
        text = text.trim();
    }

    const auto numeric = address.toNumericString();
    if (numeric.isEmpty())
        return text;
    return text.isEmpty() ? numeric : text + " at " + numeric;
}

BString NetMidiIdentity::getWebUrl() const
{
    if (! address.isIP())
        return {};
    const auto target = address.name.isEmpty() ? address.toNumericString() : address.name;
    return "http://" + (address.isIPv6() ? "[" + target + "]" : target) + "/";
}

BString netMidiSettingsKey (const NetMidiIdentity& identity)
{
    auto key = "NetMIDI." + identity.knownName().replaceAll (".", "_");
    if (! identity.id.isEmpty())
        key += "." + identity.id.replaceAll (".", "_");
    return key;
}

BString cachedLocalHostName()
{
    {
        const Lock hold (hostNameLock);
        if (! hostName.isEmpty())
            return hostName;
    }
    refreshLocalHostName();
    const Lock hold (hostNameLock);
    return hostName;
}

void refreshLocalHostName()
{
    auto now = Tarv::getLocalHostName (true);
    if (now.length() == 1) // peers refuse names with fewer than 2 bytes
        now = "computer-" + now;
    const Lock hold (hostNameLock);
    if (! now.isEmpty()) // while the system has no name, the old one is kept
        hostName = now;
}

} // namespace Tr
