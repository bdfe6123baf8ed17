#pragma once

namespace Tarv
{
class BXmlElement;
}

namespace Tr
{

// The settings of a serial line, and how they are stored as attributes of an XML element.
struct SerialConfig
{
    int baudRate = 19200; // bits per second
    int dataBits = 8;
    int parity = 0;       // 0 none, 1 odd, 2 even, 3 mark, 4 space
    int stopBits = 0;     // 0 one, 1 one and a half, 2 two
    int bufferSize = 512; // bytes that are read at once

    bool operator== (const SerialConfig&) const = default;

    // Whether a line can have these settings. Stored settings may hold any values.
    bool isPossible() const { return baudRate >= 1 && dataBits >= 5 && dataBits <= 8; }

    const char* parityText() const;   // "None"; also for an unknown value
    const char* stopBitsText() const; // "1"; also for an unknown value

    void write (Tarv::BXmlElement& element) const;

    // Returns false, and changes nothing, if the element has no settings.
    bool read (const Tarv::BXmlElement& element);
};

} // namespace Tr
