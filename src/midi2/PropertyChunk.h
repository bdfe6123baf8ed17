#pragma once

#include "midi2/CIMessage.h"

#include <string_view>

namespace Tr
{

// What a message of Property Exchange holds: a whole request or answer, or a piece of one. The texts lie in
// the message that was read.
struct PropertyChunk
{
    static constexpr int frameSize = 24; // of a message without header and data

    int requestId = 0;
    std::string_view header; // JSON, in the first chunk only
    int count = 1;           // of all chunks; 0: not known yet
    int number = 1;          // of this one
    std::string_view data;

    void write (CIWriter& message) const;

    // Null when all is there, else what is missing. The id can be read of any message.
    const char* read (const CIReader& message);

    static int readRequestId (const CIReader& message) { return message.byteAt (CIReader::headerSize); }
};

// Questions have even numbers. A Notify is neither question nor answer.
constexpr bool isQuestion (CIKind kind)
{
    return (static_cast<int> (kind) & 1) == 0;
}

// The kind of the answer.
constexpr CIKind replyTo (CIKind question)
{
    return static_cast<CIKind> (static_cast<int> (question) + 1);
}

} // namespace Tr
