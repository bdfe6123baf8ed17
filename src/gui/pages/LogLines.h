#pragma once

#include "foundation/BString.h"

#include <optional>
#include <string>

namespace Tr
{
class MIDIAlias;
struct MIDIMessage;
} // namespace Tr

// What the log view shows, and how. None of it can look like a second message.
namespace LogLines
{

// Nothing for a message that is not shown. Errors always are.
std::optional<std::string> forMessage (int level, const Tarv::BString& text, bool verbose);

// A message that passed the port of this alias: its bytes, or in words when it is short. Nothing for an
// invalid alias.
std::optional<std::string> forMidi (const Tr::MIDIAlias* alias, const Tr::MIDIMessage& message, bool hex);

} // namespace LogLines
