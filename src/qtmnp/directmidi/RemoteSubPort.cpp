#include "qtmnp/directmidi/RemoteSubPort.h"

#include "foundation/CompareText.h"
#include "foundation/Utf8.h"
#include "midi/ports/MidiManager.h"
#include "netmidi/peers/NetworkProtocol.h"
#include "netmidi/ports/PeerPortRules.h"
#include "netmidi/ports/QualifyName.h"
#include "netmidi/settings/LegacyNetSuffix.h"
#include "platform/lock.h"
#include "qtmnp/directmidi/AbstractSubPortMIDIFactory.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;

namespace
{

uint8_t directionsOf (uint16_t mask)
{
    return static_cast<uint8_t> (((mask & QTMNP_SubPort_In) != 0 ? PeerPort::fromPeer : 0)
                                 | ((mask & QTMNP_SubPort_Out) != 0 ? PeerPort::toPeer : 0));
}

} // namespace

RemoteSubPort::RemoteSubPort (AbstractSubPortMIDIFactory& family, const PeerKey& offeringPeer,
                              const BString& portName) :
    peer (offeringPeer),
    name (portName),
    peerPort (*this, NetworkProtocol::own),
    factory (family)
{
}

RemoteSubPort::~RemoteSubPort()
{
    peerPort.end();
}

void RemoteSubPort::follow (const std::shared_ptr<QTMNP_SubPort>& newest)
{
    bool isReplaced = false;
    {
        const Lock hold (lock);
        const auto before = subPort.lock();
        isReplaced = before != nullptr && before != newest;
        subPort = newest;
    }
    update();
    if (isReplaced)
        peerPort.connectedAnew();
}

std::shared_ptr<QTMNP_SubPort> RemoteSubPort::getSubPort() const
{
    const Lock hold (lock);
    return subPort.lock();
}

QTMNP_SubPort_Info RemoteSubPort::getInfo() const
{
    return { QTMNP_SubPort_DirectMIDI, 0, QTMNP_SubPort_In | QTMNP_SubPort_Out, name, peer.uniqueName() };
}

bool RemoteSubPort::update()
{
    using Phase = QTMNP_SubPort::Status;
    const auto current = getSubPort();
    const auto now = current == nullptr ? QTMNP_SubPort::Status() : current->getStatus();

    PeerPort::State state;
    state.peer = peer;
    state.part = name;
    state.directions = directionsOf (now.open);
    state.sides = directionsOf (now.offered | now.open);
    if (factory.virtualPortMode)
        state.name = makeVirtualPortName (name, peer.uniqueName(), PeerPort::naming.load());
    if (factory.directRouteMode)
        state.furtherRoutes = PeerPort::FurtherRoutes::allPorts;
    state.link = ! factory.isStarted()                            ? PeerPort::Link::over
                 : now.phase == Phase::connected && now.open != 0 ? PeerPort::Link::stands
                 : now.phase == Phase::connecting                 ? PeerPort::Link::onItsWay
                 : factory.isExpectedBack (*this)                 ? PeerPort::Link::expected
                                                                  : PeerPort::Link::over;
    peerPort.set (state);
    return state.link != PeerPort::Link::over;
}

PeerPort::Ends RemoteSubPort::findOwnPorts()
{
    const auto current = getSubPort();
    if (current == nullptr)
        return {};
    return { factory.findPort (*current, true), factory.findPort (*current, false) };
}

// --- Names --------------------------------------------------------------------------------------------

namespace
{

constexpr int shortestHost = 6;

// Removes bytes from the end of a text. If the text ends with a number, that is kept.
BString shorten (const BString& text, int excess)
{
    const auto* bytes = text.c_str();
    int end = text.length();
    while (end > excess && (Tarv::isDigit (bytes[end - 1]) || bytes[end - 1] == ' '))
        --end;
    return Tarv::cutUtf8 (text, std::max (end - excess, 0)).trim() + text.substring (end);
}

} // namespace

BString makeVirtualPortName (const BString& name, const BString& host,
                             const std::function<BString (const BString&)>& adjust)
{
    auto shortName = name;
    auto shortHost = host.withoutSuffix (legacyNetSuffix).trim();
    BString candidate;
    for (int i = 0; i < 3; ++i)
    {
        candidate = adjust (qualifyName (shortName, shortHost));
        const int excess = candidate.length() - longestPeerPortName;
        if (excess <= 0)
            break;
        if (shortHost.length() <= shortestHost)
            shortName = shorten (shortName, excess);
        else
            shortHost =
                shorten (shortHost, excess < shortHost.length() ? excess : shortHost.length() - shortestHost);
    }
    return candidate;
}

} // namespace Tr
