#pragma once

#include "foundation/BString.h"
#include "support/RandomStory.h"

#include <array>
#include <bitset>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

// Random phrases for tests of the program's main promise: every note ends.
namespace Tr
{

using Bytes = std::vector<uint8_t>;

// Something that lasts until another message ends it.
struct Holdable
{
    Bytes begin, end;
    Bytes endAll; // ends all things of this kind
};

// All that the phrases consist of. To play another kind of message, add a line.
inline const std::vector<Holdable> holdables{
    { { 0x90, 60, 64 }, { 0x80, 60, 64 }, { 0xB0, 123, 0 } },
    { { 0x90, 62, 64 }, { 0x90, 62, 0 }, { 0xB0, 123, 0 } },
    { { 0x91, 60, 64 }, { 0x81, 60, 64 }, { 0xB1, 123, 0 } },
    { { 0xB0, 64, 127 }, { 0xB0, 64, 0 }, { 0xB0, 121, 0 } },
    { { 0xE0, 0, 0x50 }, { 0xE0, 0, 0x40 }, { 0xB0, 121, 0 } },
};

inline std::string toText (const Bytes& message)
{
    return Tarv::BString::hexDump (message.data(), static_cast<int> (message.size()), 4).c_str();
}

// Reads a text such as "90 3C 40".
inline Bytes toMessage (const std::string& text)
{
    Bytes message;
    for (size_t i = 0; i + 1 < text.size(); i += 3)
        message.push_back (static_cast<uint8_t> (std::stoi (text.substr (i, 2), nullptr, 16)));
    return message;
}

// Which of the `holdables` are on after a series of messages.
class Sounding : public std::bitset<16>
{
public:
    static Sounding after (const Bytes& message)
    {
        Sounding sounding;
        sounding.follow (message);
        return sounding;
    }

    void follow (const Bytes& message)
    {
        for (size_t i = 0; i < holdables.size(); ++i)
            if (message == holdables[i].endAll || subjectOf (message) == subjectOf (holdables[i].begin))
                set (i, message == holdables[i].begin);
    }

private:
    // The note, controller or wheel that a message changes.
    static std::pair<int, int> subjectOf (const Bytes& message)
    {
        const int status =
            message[0] < 0x90 ? message[0] + 0x10 : message[0]; // a note-off is about a note too
        return { status, status < 0xC0 ? message[1] : 0 };
    }
};

// A bent wheel without a note may be a fader of a control surface, and faders stay where they are.
inline const Sounding faders = Sounding::after ({ 0xE0, 0, 0x50 });

// Lists what is on: "90 3C 40, B0 40 7F".
inline std::string toText (const std::bitset<16>& sounding)
{
    std::string text;
    for (size_t i = 0; i < holdables.size(); ++i)
        if (sounding[i])
            text += (text.empty() ? "" : ", ") + toText (holdables[i].begin);
    return text;
}

// Begins and ends things at random.
class RandomPlayer
{
public:
    explicit RandomPlayer (support::RandomStory& ownStory) : story (ownStory) {}

    Bytes play()
    {
        const auto i = static_cast<size_t> (story.roll (static_cast<int> (holdables.size())));
        if (story.isOneIn (30))
        {
            // If this message gets lost, a wheel stays bent. So it is centred later, too.
            for (size_t other = 0; other < holdables.size(); ++other)
                if (holdables[other].endAll == holdables[i].endAll && ! faders[other])
                    begun[other] = 0;
            return holdables[i].endAll;
        }
        // Two sequencers may strike the same key.
        const bool isEnd = begun[i] > 1 || (begun[i] == 1 && ! story.isOneIn (4));
        begun[i] += isEnd ? -1 : 1;
        return isEnd ? holdables[i].end : holdables[i].begin;
    }

    // Ends everything as often as it has begun, and returns the messages for that.
    std::vector<Bytes> release()
    {
        std::vector<Bytes> ends;
        for (size_t i = 0; i < holdables.size(); ++i)
            for (; begun[i] > 0; --begun[i])
                ends.push_back (holdables[i].end);
        return ends;
    }

private:
    support::RandomStory& story;
    std::array<int, 16> begun{};
};

} // namespace Tr
