/*
 * Builds the lines of the log view from log messages and MIDI messages, and returns nothing for
 * those that aren't to be shown.
 */
#include "gui/pages/LogLines.h"

#include "foundation/BLogger.h"
#include "midi/ports/MIDIMessage.h"
#include "midi/ports/MessageText.h"
#include "midi/routing/MIDIAlias.h"

namespace LogLines
{

static constexpr int errorLevel = 1;
static constexpr int debugLevel = 4;
static constexpr int longestDump = 100;

std::optional<std::string> forMessage (int level, const Tarv::BString& text, bool verbose)
{
    // Level 1 and below always pass, levels 2 and 3 only with `verbose`, and level 4 and above
    // never.
    if (level > errorLevel && (! verbose || level >= debugLevel))
        return {};

    std::string line;
    // "Port busy" becomes "ERROR: Port busy", while a text that already contains "error" isn't
    // labelled twice.
    if (level == errorLevel && text.indexOf ("error", true) < 0)
        line = "ERROR: ";
    Tarv::appendPlain (line, text.view());
    return line;
}

std::optional<std::string> forMidi (const Tr::MIDIAlias* alias, const Tr::MIDIMessage& message, bool hex)
{
    if (alias == nullptr || ! alias->isValid())
        return {};

    std::string line = alias->isInput() ? "MIDI IN  " : "MIDI OUT ";
    Tarv::appendPlain (line, alias->getName().view());
    line += "  ";
    // From 4 bytes on, `hex` makes no difference. The dump is limited to 100 bytes, but the line
    // still states the full length.
    if (message.length >= 4)
    {
        line += std::to_string (message.length) + " bytes: ";
        line += Tarv::BString::hexDump (message.data, message.length, longestDump).view();
    }
    else if (hex)
        line += Tarv::BString::hexDump (message.data, message.length).view();
    else
        line += Tr::midiMessageToText (message).view();
    return line;
}

} // namespace LogLines
