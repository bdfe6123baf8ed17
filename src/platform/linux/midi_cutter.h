#pragma once

#include <cstdint>
#include <functional>
#include <vector>

namespace platform
{

// Cuts the bytes that a port is given into the whole messages that JACK wants: fills in running status
// and joins the pieces of a SysEx.
//
// A short message that comes by itself between two pieces of a SysEx, from another sender for instance,
// goes out ahead of that SysEx and leaves it whole.
class MidiCutter
{
public:
    // A longer SysEx goes out in pieces of this size.
    static constexpr size_t longestMessage = 32000;

    // Gets one whole message. False ends the cutting.
    using Sink = std::function<bool (const uint8_t* data, size_t length)>;

    // False when the sink refused a message; the rest is lost then, and so is an unfinished message.
    bool cut (const uint8_t* data, size_t length, const Sink& sink);

    void reset();

    // Of the message that begins with this status byte; 0 for data bytes and SysEx.
    static int messageLength (uint8_t status);

private:
    bool takeStatus (uint8_t status, bool isFirst, const Sink& sink);
    bool takeData (uint8_t byte, const Sink& sink);
    bool endSysEx (const Sink& sink);
    bool appendToSysEx (uint8_t byte, const Sink& sink);

    std::vector<uint8_t> sysEx;
    bool isSysExOpen = false;
    bool isDataOfSysEx = false; // where the data bytes of this call belong
    uint8_t message[3] = {};
    int have = 0;
    uint8_t runningStatus = 0;
};

} // namespace platform
