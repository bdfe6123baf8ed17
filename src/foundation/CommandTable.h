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
    BString command;             // as typed: "/netPort"
    std::vector<BString> values; // those behind it, whatever they look like; fewer when the line ended.
                                 // In UTF-8, but for a FILE or a PASSWORD, of which each byte counts.
    BString missing;             // the command's text for missing values, see Command
    BString usage;               // the command's line of "-help"

    BString value() const { return values.empty() ? BString() : values.front(); }

    // Logs an error, with the usage in the line below. In `text`, "%s" stands for the command as typed.
    void reportMistake (const BString& text) const;

    // Does so with the command's own text. Call this if a value is empty or can't be used.
    void reportMissing() const { reportMistake (missing); }
};

// One word that a part of the program takes from command lines.
struct Command
{
    using Action = std::function<void (const CommandCall&)>;

    BString word;    // without the "-" or "/" that it is written with
    BString values;  // their names for people: "FROM TO"; empty when it takes none. See CommandCall.
    BString purpose; // for "-help", which doesn't tell of words without one
    Action run;
    BString missing = "%s needs more:"; // the mistake that is reported if there are too few values
};

// Runs the first command of the list and removes it with its values, and goes on as long as the next one is
// in the table too. Words are compared whole, ignoring case; the first that fits counts.
//
// When the list begins with "-help", nothing runs: a line for each command that has a purpose is added behind
// it, in which a tab stands before the purpose.
void runCommands (BStringList& arguments, const std::vector<Command>& table);

// Runs all commands in their order, whoever knows them: `offer` hands the list to every table. What nobody
// takes stays. Once "-help" is reached, all tables tell their lines, and no more runs.
void runInOrder (BStringList& arguments, const std::function<void (BStringList&)>& offer);

// The rest of a command line that nobody took. Words without a dash behind an unknown one may be its values,
// and a value may be a password: they are left out.
BStringList findUnknownCommands (const BStringList& rest);

// Alive while a mistake in a command line is reported on this thread, whatever the level of the message.
class CommandMistake
{
public:
    CommandMistake() { ++count; }

    ~CommandMistake() { --count; }

    CommandMistake (const CommandMistake&) = delete;
    CommandMistake& operator= (const CommandMistake&) = delete;

    static bool isBeingReported() { return count > 0; }

private:
    inline static thread_local int count = 0;
};

} // namespace Tarv
