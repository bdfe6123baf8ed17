#include "midi2/MIDICIPropertyExchangeHandler.h"

#include "foundation/ErrorMessageCallback.h"
#include "foundation/Json.h"
#include "midi/routing/MIDIAlias.h"
#include "midi2/MIDI2Device.h"
#include "midi2/MIDI2Factory.h"

#include <utility>

namespace Tr
{

using Tarv::BString;
using Tarv::BVar;
using Tarv::logError;
using Tarv::logInfo;
using Tarv::logWarning;

namespace
{

constexpr int cacheTime = 30; // seconds for which a peer may cache a resource

bool isEncodingKnown (const BVar& header)
{
    const auto& encoding = header.getMember ("mutualEncoding");
    return ! encoding.isString() || encoding.getText().equals ("ASCII", true);
}

void setStatus (BVar& header, int status, const char* message = "")
{
    header.setMember ("status", status);
    if (*message != 0)
        header.setMemberString ("message", message);
}

BString textOf (const PropertyRequests::Request& request)
{
    return BString (request.data.c_str());
}

bool isNothing (const BVar& value)
{
    return value.getType() == BVar::Null || value.getType() == BVar::Unset;
}

} // namespace

MIDICIPropertyExchangeHandler::MIDICIPropertyExchangeHandler (MIDI2Device& owner,
                                                              MIDI2Factory& factoryOfDevice) :
    PropertyRequests (owner, factoryOfDevice),
    capabilitiesTimer ("MIDI-CI", this, 10, false, "PE GetCaps")
{
}

MIDICIPropertyExchangeHandler::~MIDICIPropertyExchangeHandler()
{
    stopTimers();
    capabilitiesTimer.stopAndWait();
    listeners.callNewestFirst ([this] (Listener& listener) { listener.peHandlerDestroyed (*this); });
}

void MIDICIPropertyExchangeHandler::enable()
{
    const bool wasStarted = std::exchange (started, true);
    device.info.properties.listeners.add (this);
    updateCategory();
    if (! wasStarted)
        listeners.callNewestFirst ([this] (Listener& listener) { listener.peHandlerStarted (*this); });
}

void MIDICIPropertyExchangeHandler::disable()
{
    const bool wasStarted = std::exchange (started, false);
    device.info.properties.listeners.remove (this);
    updateCategory();
    stopTimers();
    capabilitiesTimer.stop();
    if (! wasStarted)
        return;
    cancelAllRequests();
    listeners.callNewestFirst ([this] (Listener& listener) { listener.peHandlerStopped (*this); });
}

bool MIDICIPropertyExchangeHandler::hasData() const
{
    return device.info.properties.getProperties().getCount() > 0;
}

void MIDICIPropertyExchangeHandler::muidInvalidated (int muid, bool isOwn)
{
    for (const auto& request : getRequests())
        if (isOwn || request->muid == muid)
            cancelRequest (*request);
}

void MIDICIPropertyExchangeHandler::remoteDeviceDiscovered (MIDI2DeviceInfo& remote, bool)
{
    if ((remote.getIdentity().category & CIIdentity::propertyExchange) == 0)
        return;
    capabilitiesWanted.push_back (remote.getMUID());
    capabilitiesTimer.start();
}

void MIDICIPropertyExchangeHandler::timerDue (Tarv::BTimer*)
{
    for (const int muid : std::exchange (capabilitiesWanted, {}))
        if (device.isInitiator())
            sendCapabilities (muid, false);
}

// --- Messages -------------------------------------------------------------------------------------------

bool MIDICIPropertyExchangeHandler::handleMessage (const CIReader& message)
{
    const auto kind = message.kind();
    const int subId = static_cast<int> (kind);
    const bool isInquiry = isQuestion (kind);
    const bool isOffered = (device.info.getIdentity().category & CIIdentity::propertyExchange) != 0;
    if (! message.hasEnd() || subId < 0x30 || subId > 0x3F || (isInquiry && ! isOffered))
        return false;
    if (message.deviceId() != CIWriter::wholePort)
        logWarning ("MIDI 2.0 '%s': incoming Property Exchange message sent to channel %d (0-based)",
                    deviceName().c_str(), message.deviceId());
    auto* const peer = factory.findDeviceInfo (message.source());
    const bool isRoleWrong =
        kind != CIKind::notify && (isInquiry ? ! device.isResponder() : ! device.isInitiator());
    if (peer == nullptr || isRoleWrong)
        return false;

    switch (kind)
    {
        case CIKind::propertyCapabilities:
        case CIKind::propertyCapabilitiesReply:
            return onCapabilities (message, *peer);
        case CIKind::getProperty:
            onGetProperty (message);
            return true;
        case CIKind::setProperty:
            onSetProperty (message);
            return true;
        case CIKind::getPropertyReply:
        case CIKind::setPropertyReply:
            onReply (message, *peer);
            return true;
        case CIKind::notify:
            onNotify (message);
            return true;
        default:
            return false;
    }
}

void MIDICIPropertyExchangeHandler::sendCapabilities (int muid, bool isReply)
{
    const auto kind = isReply ? CIKind::propertyCapabilitiesReply : CIKind::propertyCapabilities;
    device.sendCIMessage (CIWriter (kind, device.info.version, device.info.getMUID(), muid)
                              .number (static_cast<uint32_t> (device.info.properties.getMaxRequests()), 1)
                              .end(),
                          muid);
}

bool MIDICIPropertyExchangeHandler::onCapabilities (const CIReader& message, MIDI2DeviceInfo& peer)
{
    if (message.size < 16)
    {
        logWarning ("MIDI 2.0 '%s': RX GetCaps with invalid len=%d", deviceName().c_str(), message.size);
        return false;
    }
    int count = message.byteAt (14);
    if (count == 0)
    {
        const auto place = peer.port != nullptr ? " at MIDI " + peer.port->toString()
                                                : " with MUID " + midiCIMuidText (peer.getMUID());
        logWarning ("MIDI 2.0: remote device %s reports 0 maximum simultaneous Property Exchange streams. "
                    "Assuming 1 [%s]",
                    (peer.properties.friendlyName() + place).trim().c_str(), deviceName().c_str());
        count = 1;
    }
    peer.properties.setMaxRequests (count);
    if (message.kind() == CIKind::propertyCapabilities)
        sendCapabilities (message.source(), true);
    else
        requestGetProperty (message.source(), "ResourceList");
    return true;
}

PropertyRequests::Request* MIDICIPropertyExchangeHandler::requestGetProperty (int muid,
                                                                              const BString& resource)
{
    if (device.getState() != MIDI2Device::active || resource.isEmpty())
        return nullptr;
    auto header = BVar::makeObject();
    header.setMemberString ("resource", resource);
    return startRequest (muid, header);
}

// --- Requests of peers ----------------------------------------------------------------------------------

BVar MIDICIPropertyExchangeHandler::buildResourceList() const
{
    auto list = BVar::makeArray();
    for (const auto& name : device.info.properties.getProperties().getNames())
    {
        auto entry = BVar::makeObject();
        entry.setMemberString ("resource", name);
        list.asArray().add (entry);
    }
    return list;
}

void MIDICIPropertyExchangeHandler::onGetProperty (const CIReader& message)
{
    auto* const request = receiveChunk (message);
    if (request == nullptr || ! request->isComplete())
        return;

    auto& reply = request->replyHeader = BVar::makeObject();
    if (! isEncodingKnown (request->requestHeader))
    {
        setStatus (reply, 415, "encoding not supported");
        return sendReply (*request);
    }
    const auto resource = request->resource();
    if (resource.isEmpty())
    {
        setStatus (reply, 400, "resource not specified");
        return sendReply (*request);
    }

    if (resource == "DeviceInfo")
        device.info.properties.fillDeviceInfoDefaults();
    const auto body = resource.equals ("ResourceList", true)
                          ? buildResourceList()
                          : device.info.properties.getProperties().getMember (resource);
    const bool isThere = body.getType() != BVar::Unset;
    setStatus (reply, isThere ? 200 : 404);
    if (isThere)
        reply.setMember ("cacheTime", cacheTime);
    sendReply (*request, body);
}

void MIDICIPropertyExchangeHandler::onSetProperty (const CIReader& message)
{
    auto* const request = receiveChunk (message);
    if (request == nullptr || ! request->isComplete())
        return;
    request->replyHeader = BVar::makeObject();
    setProperty (*request);
    if (const int status = request->replyHeader.getMember ("status").getInt(); status != 200)
        tellFailed (*request, status, request->replyMessage());
    sendReply (*request);
}

void MIDICIPropertyExchangeHandler::setProperty (Request& request)
{
    auto& reply = request.replyHeader;
    const auto& partial = request.requestHeader.getMember ("setPartial");
    const bool isPartialGiven = partial.getType() != BVar::Unset;
    if (isPartialGiven && partial.getType() != BVar::Bool)
        return setStatus (reply, 400, "setPartial requires a boolean value");
    if (isPartialGiven && partial.toBool())
        return setStatus (reply, 405, "setPartial not supported");
    if (! isEncodingKnown (request.requestHeader))
        return setStatus (reply, 415, "encoding not supported");
    const auto resource = request.resource();
    if (resource.isEmpty())
        return setStatus (reply, 400, "resource not specified");
    if (resource.equals ("ResourceList", true)) // it is generated from the resources
        return setStatus (reply, 405, "resource not allowed");

    const auto text = textOf (request);
    BVar value;
    if (Tarv::parseJSONText (text, &value).code != 0)
    {
        logWarning ("MIDI 2.0 '%s' cannot process incoming Set Property for resource '%s': invalid JSON:\n%s",
                    deviceName().c_str(), resource.c_str(), text.substring (0, 4000).c_str());
        return setStatus (reply, 342, "cannot parse JSON payload");
    }
    if (isNothing (value))
    {
        logWarning ("'%s' cannot process incoming Set Property for resource '%s': no JSON data:\n%s",
                    deviceName().c_str(), resource.c_str(), text.substring (0, 4000).c_str());
        return setStatus (reply, 400, "empty JSON payload");
    }
    const bool hasRoom =
        device.info.properties.setPropertyOfPeer (resource, value, static_cast<size_t> (text.length()));
    setStatus (reply, hasRoom ? 200 : 500, hasRoom ? "" : "out of memory");
}

// --- Answers of peers -----------------------------------------------------------------------------------

void MIDICIPropertyExchangeHandler::onReply (const CIReader& message, MIDI2DeviceInfo& peer)
{
    auto* const request = receiveChunk (message);
    if (request == nullptr || ! request->isComplete())
        return;

    const bool isGet = message.kind() == CIKind::getPropertyReply;
    const auto resource = request->resource();
    if (resource.isEmpty())
    {
        logWarning ("MIDI 2.0 '%s' internal error: cannot find resource name for incoming property reply.",
                    deviceName().c_str());
        tellFailed (*request, 500, "Internal error: cannot match incoming property reply.");
        return request->reset();
    }

    const int status = request->replyStatus();
    if (status < 200 || status > 299)
    {
        const auto text = request->replyMessage();
        logInfo (isGet ? "MIDI 2.0 '%s': RX GetPropertyReply('%s'): %d: %s"
                       : "MIDI 2.0 '%s': RX SetPropertyReply(a'%s'): %d: %s",
                 deviceName().c_str(), resource.c_str(), status, text.c_str());
        bool sendsAgain = (status >= 300 && status <= 399) || (status >= 500 && status <= 599);
        tell (
            [&] (RequestListener& listener)
            {
                if (isGet)
                    listener.getPropertyFailed (resource, status, text, *request, sendsAgain);
                else
                    listener.setPropertyFailed (resource, status, text, *request, sendsAgain);
            });
        if (! sendsAgain || ! prepareResend (*request))
            return request->reset();
        logInfo ("--> resend TX %sProperty('%s') (resend attempt %d/%d)", isGet ? "Get" : "Set",
                 resource.c_str(), request->resends, maxResends);
        return startTimers();
    }
    if (isGet)
        takeProperty (*request, peer);
    else
        tell ([&] (RequestListener& listener) { listener.propertySet (resource, *request); });
    request->reset();
}

void MIDICIPropertyExchangeHandler::takeProperty (Request& request, MIDI2DeviceInfo& peer)
{
    const auto resource = request.resource(), text = textOf (request);
    if (! isEncodingKnown (request.replyHeader))
    {
        const auto encoding = request.replyHeader.getMember ("mutualEncoding").getText();
        logError ("MIDI 2.0: '%s' cannot process incoming encoding '%s' for resource '%s'",
                  deviceName().c_str(), encoding.c_str(), resource.c_str());
        return tellFailed (request, 400, BString::format ("Encoding '%s' not supported.", encoding.c_str()));
    }
    BVar value;
    if (Tarv::parseJSONText (text, &value).code != 0)
    {
        logWarning (
            "MIDI 2.0 '%s' cannot process incoming property reply for resource '%s': invalid JSON:\n%s",
            deviceName().c_str(), resource.c_str(), text.substring (0, 4000).c_str());
        return tellFailed (request, 400, "Received malformed JSON data.");
    }
    if (isNothing (value))
    {
        logWarning ("'%s' cannot process incoming property reply for resource '%s': no JSON data:\n%s",
                    deviceName().c_str(), resource.c_str(), text.substring (0, 4000).c_str());
        return tellFailed (request, 400, "Received empty JSON data.");
    }
    if (! peer.properties.setPropertyOfPeer (resource, value, static_cast<size_t> (text.length())))
        return tellFailed (request, 500, "out of memory");
    tell ([&] (RequestListener& listener) { listener.propertyReceived (resource, value, request); });
}

void MIDICIPropertyExchangeHandler::onNotify (const CIReader& message)
{
    auto* const request = receiveChunk (message);
    if (request == nullptr)
        return logInfo ("MIDI 2.0 '%s': RX Notify: no ongoing request found for MUID %s",
                        deviceName().c_str(), midiCIMuidText (message.source()).c_str());

    const auto& header = request->notifyHeader;
    const auto& value = header.getMember ("status");
    if (value.getType() != BVar::Int)
        return logError ("MIDI 2.0 '%s': RX Notify %s status: %s", deviceName().c_str(),
                         value.getType() == BVar::Unset ? "missing" : "invalid",
                         header.toJSON().substring (0, 2000).c_str());
    const auto end = [&] (const char* text)
    {
        tell ([&] (RequestListener& listener)
              { listener.requestFailed (responder, value.getInt(), text, *request); });
        request->reset();
    };
    switch (value.getInt())
    {
        case 100: // the request continues
            break;
        case 144:
            return end ("Received Terminate request.");
        case 408:
            return end ("Received Time Out notification.");
        default:
            logError ("MIDI 2.0 '%s': RX Notify: invalid status %d: %s", deviceName().c_str(), value.getInt(),
                      header.getMember ("message").getText().c_str());
    }
}

} // namespace Tr
