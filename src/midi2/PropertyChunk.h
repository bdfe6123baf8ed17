#pragma once

#include "midi2/CIMessage.h"

#include <string_view>

namespace Tr
{

// The content of a Property Exchange message: a whole request or reply, or one chunk of it. After `read`,
// `header` and `data` point into the message.
struct PropertyChunk
{
    static constexpr int frameSize = 24; // size of a message without header and data

    int requestId = 0;
    std::string_view header; // JSON, in the first chunk only
    int count = 1;           // of all chunks; 0: not known yet
    int number = 1;          // of this chunk, from 1
    std::string_view data;

    void write (CIWriter& message) const;

    // Returns null, or a text that says what is missing in the message. Even then, readRequestId returns the
    // id.
    const char* read (const CIReader& message);

    static int readRequestId (const CIReader& message) { return message.byteAt (CIReader::headerSize); }
};

// Whether the message is an inquiry. Inquiries have even numbers. A Notify is neither inquiry nor reply.
constexpr bool isQuestion (CIKind kind)
{
    return (static_cast<int> (kind) & 1) == 0;
}

// Returns the kind of the reply.
constexpr CIKind replyTo (CIKind question)
{
    return static_cast<CIKind> (static_cast<int> (question) + 1);
}

} // namespace Tr
