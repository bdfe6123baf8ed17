#include "foundation/ErrorMessageCallback.h"
#include "foundation/Json.h"
#include "midi2/CIClock.h"
#include "midi2/MIDI2Device.h"
#include "midi2/PropertyRequests.h"

#include <utility>

// Finds the request that a message belongs to, and puts its pieces together.

namespace Tr
{

using Tarv::BString;
using Tarv::BVar;
using Tarv::logDebug;
using Tarv::logWarning;
using Request = PropertyRequests::Request;

static constexpr size_t mostData = 7994904; // as many chunks of the smallest size

Request* PropertyRequests::receiveChunk (const CIReader& message)
{
    Request* request = nullptr;
    try
    {
        fileChunk (message, request);
        return request;
    }
    catch (const Refusal& refusal)
    {
        logDebug ("ERROR: problem with incoming chunk: '%d %s'", refusal.status, refusal.text.c_str());
        if (refusal.isAnswered && isQuestion (message.kind()))
            sendStatusMessage (message.source(), replyTo (message.kind()), message.deviceId(),
                               PropertyChunk::readRequestId (message), refusal.status, refusal.text);
        if (request != nullptr)
        {
            tellFailed (*request, refusal.status, refusal.text);
            request->reset();
        }
    }
    return nullptr;
}

Request& PropertyRequests::openRequest (const CIReader& message, int id, const BVar& header)
{
    const int own = device.info.properties.getMaxRequests(), muid = message.source();
    if (countWorking (responder, muid, nullptr) >= own
        && (checkTimeouts() == 0 || countWorking (responder, muid, nullptr) >= own))
        throw Refusal{ 343, "too many requests" };
    auto& request = allocateRequest (responder, muid);
    request.kind = message.kind();
    request.channel = message.deviceId();
    request.id = id;
    request.requestHeader = header;
    request.isReceiving = true;
    return request;
}

void PropertyRequests::fileChunk (const CIReader& message, Request*& request)
{
    PropertyChunk chunk;
    if (const auto* const fault = chunk.read (message))
        throw Refusal{ 400, fault, false };

    const int id = chunk.requestId, count = chunk.count, number = chunk.number, muid = message.source();
    const auto kind = message.kind();
    const bool isInquiry = isQuestion (kind), isNotify = kind == CIKind::notify;

    const std::string headerText (chunk.header.substr (0, chunk.header.find ('\0')));
    BVar header;
    if (! chunk.header.empty() && Tarv::parseJSON (headerText.c_str(), &header).code != 0)
        throw Refusal{ 400, "JSON header malformed." };
    if (! chunk.header.empty() && number != 1)
        logWarning ("%s: received malformed property exchange chunk %d with header size %d bytes: %s",
                    deviceName().c_str(), number, static_cast<int> (chunk.header.size()), headerText.c_str());

    const auto tellHeader = [&]
    {
        if (header.isObject() && ! requestListeners.isEmpty())
            tell ([&] (RequestListener& listener)
                  { listener.headerReceived (request->resource(), header, *request); });
    };

    if (number == 1 && isInquiry)
    {
        request = &openRequest (message, id, header);
        request->chunkCount = count;
        startTimers();
        tellHeader();
    }
    else
    {
        request = findRequest (isInquiry ? responder : initiator, muid, id);
        if (request == nullptr && isNotify)
            request = findRequest (responder, muid, id);
        if (request == nullptr && isNotify)
            return;
        if (request == nullptr)
        {
            logDebug ("'%s' RX from %s -- we're %s  requestID=%d --> request not found", deviceName().c_str(),
                      midiCIMuidText (muid).c_str(), isInquiry ? "Responder" : "Initiator", id);
            throw Refusal{ 400, "received chunk with unknown request id" };
        }
        if (isNotify && number != 1)
        {
            request = nullptr;
            throw Refusal{ 400, "incoming Notify has unexpected chunked payload" };
        }
        if (number == 1)
            (isNotify ? request->notifyHeader : request->replyHeader) = header;
        tellHeader();
        if (isNotify)
        {
            request->lastActivity = ciTime();
            return;
        }
        if (number == 1)
        {
            if (! request->isReceiving)
                throw Refusal{ 400, "request not fully sent" };
            request->data.clear();
            request->chunkNumber = 0;
            request->chunkCount = count;
            startTimers();
        }

        if (! request->isReceiving)
            throw Refusal{ 400, "incoming data for this request ID not expected" };
        if (number != request->chunkNumber + 1)
            throw Refusal{ 342, BString::format ("invalid chunk number (expected #%d, but received #%d)",
                                                 request->chunkNumber + 1, number) };
        if (request->chunkCount != 0 && count != request->chunkCount)
            throw Refusal{ 400, "unexpected total chunk count" };
        if (request->chunkCount == 0 && count != 0 && count != number)
            throw Refusal{ 400, "total chunk count in last chunk must equal this chunk index." };
        if (message.deviceId() != request->channel)
            throw Refusal{ 400, "unexpected channel" };
        if (const auto expected = isInquiry ? request->kind : replyTo (request->kind); kind != expected)
            throw Refusal{ 400, BString::format ("unexpected message type 0x%02X (expected: 0x%02X)",
                                                 static_cast<int> (kind), static_cast<int> (expected)) };
    }

    if (request->data.size() + chunk.data.size() > mostData)
        throw Refusal{ 500, "out of memory" };
    request->data += chunk.data;
    request->chunkNumber = number;
    request->chunkCount = count;
    request->lastActivity = ciTime();
    if (! requestListeners.isEmpty())
        tell ([&] (RequestListener& listener)
              { listener.chunkReceived (request->resource(), number, count, *request); });
}

} // namespace Tr
