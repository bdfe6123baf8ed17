#pragma once

#include "midi/ports/ByteParser.h"
#include "midi/ports/HeldNotes.h"

#include <utility>

// What a peer plays, from his bytes to whole messages, with what he has left on. For the thread of the
// session alone, but for dropUnfinished.
class PlayedBytes
{
public:
    // False when a SysEx was dropped.
    template <typename Play>
    bool parse (const uint8_t* bytes, int length, const Play& play)
    {
        return parser.parse (bytes, length,
                             [&] (const uint8_t* message, int size)
                             {
                                 notes.follow (message, size);
                                 play (message, size);
                             });
    }

    // As if he did it himself.
    template <typename Play>
    void endNotes (const Play& play)
    {
        for (const auto& ending : std::exchange (notes, {}).endings())
            play (ending.data(), static_cast<int> (ending.size()));
    }

    void dropUnfinished() { parser.dropUnfinished(); }

private:
    Tr::ByteParser parser{ Tr::ByteParser::packets };
    Tr::HeldNotes notes;
};
