#pragma once

#include "foundation/BString.h"

#include <functional>
#include <vector>

namespace Tarv
{

class BStringList;

// A command as it was found in a command line.
struct CommandCall
{
    BString command; // as typed: "/netPort"
    BString value;   // the argument behind it, whatever that looks like; empty for a command without one
    std::vector<BString> moreValues = {}; // those behind that one
};

// One word that a part of the program takes from command lines.
struct Command
{
    using Action = std::function<void (const CommandCall&)>;

    BString word; // without the "-" or "/" that it is written with
    bool takesValue;
    Action run;
    Action reportMissing = {}; // The command line ended before the last value.
    int moreValues = 0;        // that it takes behind the first one
};

// Runs the commands of the table in the order in which they stand in the list, and removes them and their
// values. All other arguments stay. Words are compared whole, ignoring case; the first that fits counts.
void runCommands (BStringList& arguments, const std::vector<Command>& table);

} // namespace Tarv
