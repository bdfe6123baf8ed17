#include "midi/serial/SerialConfig.h"

#include "foundation/BString.h"
#include "foundation/BXmlElement.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;

static constexpr const char* parityTexts[] = { "None", "Odd", "Even", "Mark", "Space" };
static constexpr const char* stopBitsTexts[] = { "1", "1.5", "2" };
static constexpr int largestBuffer = 65536;

const char* SerialConfig::parityText() const
{
    return parityTexts[parity >= 0 && parity <= 4 ? parity : 0];
}

const char* SerialConfig::stopBitsText() const
{
    return stopBitsTexts[stopBits >= 0 && stopBits <= 2 ? stopBits : 0];
}

void SerialConfig::write (Tarv::BXmlElement& element) const
{
    element.setAttribute ("BaudRate", BString::fromInt (baudRate));
    element.setAttribute ("DataBits", BString::fromInt (dataBits));
    element.setAttribute ("Parity", parityText());
    element.setAttribute ("StopBits", stopBitsText());
    if (bufferSize != SerialConfig().bufferSize)
        element.setAttribute ("BufferSize", BString::fromInt (bufferSize));
}

bool SerialConfig::read (const Tarv::BXmlElement& element)
{
    if (element.findAttribute ("BaudRate") == nullptr)
        return false;

    const auto readNumber = [&] (const char* name, int missing)
    {
        int number = missing;
        if (const auto* text = element.findAttribute (name))
            text->scanIntAt (&number, 0);
        return number;
    };
    const auto readChoice = [&] (const char* name, auto& texts)
    {
        const auto text = element.getAttribute (name);
        const auto found = std::find_if (std::begin (texts), std::end (texts),
                                         [&] (const char* known) { return text.equals (known, true); });
        return found == std::end (texts) ? 0 : static_cast<int> (found - std::begin (texts));
    };

    *this = {};
    baudRate = readNumber ("BaudRate", baudRate);
    dataBits = readNumber ("DataBits", dataBits);
    bufferSize = readNumber ("BufferSize", bufferSize);
    bufferSize = bufferSize < 1 ? SerialConfig().bufferSize : std::min (bufferSize, largestBuffer);
    stopBits = readChoice ("StopBits", stopBitsTexts);
    parity = readChoice ("Parity", parityTexts);
    if (int number = 0; element.getAttribute ("Parity").scanIntAt (&number, 0) && number >= 0 && number <= 4)
        parity = number;
    return true;
}

} // namespace Tr
