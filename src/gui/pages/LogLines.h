#pragma once

#include "foundation/BString.h"

#include <optional>
#include <string>

namespace Tr
{
class MIDIAlias;
struct MIDIMessage;
} // namespace Tr

// Creates the lines of the log view. Control characters in names and texts are replaced, and further lines
// are indented, so that a peer can't fake a line of the log.
namespace LogLines
{

// Returns nothing if the message isn't shown. Errors are always shown.
std::optional<std::string> forMessage (int level, const Tarv::BString& text, bool verbose);

// Returns the line for a message at the port of this alias. Short messages are described in words, unless
// `hex` is set. Longer ones are shown as bytes. Returns nothing for an invalid alias.
std::optional<std::string> forMidi (const Tr::MIDIAlias* alias, const Tr::MIDIMessage& message, bool hex);

} // namespace LogLines
