#include "foundation/ErrorMessageCallback.h"
#include "foundation/Json.h"
#include "midi2/CIClock.h"
#include "midi2/MIDI2Device.h"
#include "midi2/PropertyRequests.h"

// Finds the request that a message belongs to, and joins its chunks.

namespace Tr
{

using Tarv::BString;
using Tarv::BVar;
using Tarv::logDebug;
using Tarv::logWarning;
using Request = PropertyRequests::Request;

static constexpr size_t maxData = 7994904; // bytes: the data of 0x3FFF messages with 512 bytes each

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

void PropertyRequests::fileChunk (const CIReader& message, Request*& request)
{
    PropertyChunk chunk;
    if (const auto* const fault = chunk.read (message))
        throw Refusal{ 400, fault, false };

    const auto header = readHeader (chunk);
    const auto kind = message.kind();
    const bool isFirst = chunk.number == 1, isNew = isFirst && isQuestion (kind),
               isNotify = kind == CIKind::notify;
    request = isNew ? &openRequest (message, chunk.requestId) : findRequestOf (message, chunk);
    if (request == nullptr)
        return;

    auto& headerOfKind = isNew      ? request->requestHeader
                         : isNotify ? request->notifyHeader
                                    : request->replyHeader;
    if (isFirst)
        headerOfKind = header;
    if (header.isObject() && ! requestListeners.isEmpty())
        tell ([&] (RequestListener& listener)
              { listener.headerReceived (request->resource(), header, *request); });
    request->lastActivity = ciTime();
    if (isNotify)
        return;

    if (isFirst)
    {
        if (! request->isReceiving)
            throw Refusal{ 400, "request not fully sent" };
        request->data.clear();
        request->chunkNumber = 0;
        request->chunkCount = chunk.count;
        startTimers();
    }
    checkOrder (*request, message, chunk);
    if (request->data.size() + chunk.data.size() > maxData)
        throw Refusal{ 500, "out of memory" };
    request->data += chunk.data;
    request->chunkNumber = chunk.number;
    request->chunkCount = chunk.count;
    if (! requestListeners.isEmpty())
        tell ([&] (RequestListener& listener)
              { listener.chunkReceived (request->resource(), chunk.number, chunk.count, *request); });
}

BVar PropertyRequests::readHeader (const PropertyChunk& chunk) const
{
    if (chunk.header.empty())
        return {};
    BVar header;
    const std::string text (chunk.header.substr (0, chunk.header.find ('\0')));
    if (Tarv::parseJSON (text.c_str(), &header).code != 0)
        throw Refusal{ 400, "JSON header malformed." };
    if (chunk.number != 1)
        logWarning ("%s: received malformed property exchange chunk %d with header size %d bytes: %s",
                    deviceName().c_str(), chunk.number, static_cast<int> (chunk.header.size()), text.c_str());
    return header;
}

Request& PropertyRequests::openRequest (const CIReader& message, int id)
{
    const int own = device.info.properties.getMaxRequests(), muid = message.source();
    if (countWorking (responder, muid, nullptr) >= own
        && (checkTimeouts() == 0 || countWorking (responder, muid, nullptr) >= own))
        throw Refusal{ 343, "too many requests" };
    auto& request = allocateRequest (responder, muid);
    request.kind = message.kind();
    request.channel = message.deviceId();
    request.id = id;
    request.isReceiving = true;
    return request;
}

// Returns null for a Notify about a request that has ended.
Request* PropertyRequests::findRequestOf (const CIReader& message, const PropertyChunk& chunk) const
{
    const bool isInquiry = isQuestion (message.kind()), isNotify = message.kind() == CIKind::notify;
    const int muid = message.source(), id = chunk.requestId;
    auto* request = findRequest (isInquiry ? responder : initiator, muid, id);
    if (request == nullptr && isNotify)
        request = findRequest (responder, muid, id);
    if (request == nullptr && ! isNotify)
    {
        logDebug ("'%s' RX from %s -- we're %s  requestID=%d --> request not found", deviceName().c_str(),
                  midiCIMuidText (muid).c_str(), isInquiry ? "Responder" : "Initiator", id);
        throw Refusal{ 400, "received chunk with unknown request id" };
    }
    if (request != nullptr && isNotify && chunk.number != 1)
        throw Refusal{ 400, "incoming Notify has unexpected chunked payload" };
    return request;
}

// Throws a Refusal unless the request waits for exactly this chunk.
void PropertyRequests::checkOrder (const Request& request, const CIReader& message,
                                   const PropertyChunk& chunk)
{
    if (! request.isReceiving)
        throw Refusal{ 400, "incoming data for this request ID not expected" };
    if (chunk.number != request.chunkNumber + 1)
        throw Refusal{ 342, BString::format ("invalid chunk number (expected #%d, but received #%d)",
                                             request.chunkNumber + 1, chunk.number) };
    if (request.chunkCount != 0 && chunk.count != request.chunkCount)
        throw Refusal{ 400, "unexpected total chunk count" };
    if (request.chunkCount == 0 && chunk.count != 0 && chunk.count != chunk.number)
        throw Refusal{ 400, "total chunk count in last chunk must equal this chunk index." };
    if (message.deviceId() != request.channel)
        throw Refusal{ 400, "unexpected channel" };
    const auto kind = message.kind(), expected = isQuestion (kind) ? request.kind : replyTo (request.kind);
    if (kind != expected)
        throw Refusal{ 400, BString::format ("unexpected message type 0x%02X (expected: 0x%02X)",
                                             static_cast<int> (kind), static_cast<int> (expected)) };
}

} // namespace Tr
