#include "foundation/CommandTable.h"

#include "foundation/BStringList.h"
#include "foundation/ErrorMessageCallback.h"

#include <algorithm>

namespace Tarv
{

static BString describe (const Command& command)
{
    return "-" + command.word + (command.values.isEmpty() ? "" : " ") + command.values;
}

static void reportMissing (const Command& command, const CommandCall& call)
{
    const CommandMistake mistake;
    if (command.reportMissing)
        command.reportMissing (call);
    else
        logError ("%s needs more: %s", call.command.c_str(), describe (command).c_str());
}

void runCommands (BStringList& arguments, const std::vector<Command>& table)
{
    auto& list = arguments.list;
    if (std::any_of (list.begin(), list.end(), [] (const BString& word) { return word.isOption ("help"); }))
    {
        for (const auto& command : table)
            if (! command.purpose.isEmpty())
                list.add (describe (command) + "\t" + command.purpose);
        return;
    }

    for (int i = 0; i < list.size();)
    {
        const auto command = std::find_if (table.begin(), table.end(),
                                           [&] (const Command& candidate)
                                           { return list[i].isOption (candidate.word.c_str()); });
        if (command == table.end())
        {
            ++i;
            continue;
        }

        BStringList names;
        names.splitCommandLine (command->values);
        const int count = std::min (names.list.size(), list.size() - i - 1);
        const auto first = list.begin() + i + 1;
        const CommandCall call{ list[i], { first, first + count } };
        list.removeAt (i, 1 + count);
        if (count < names.list.size())
            reportMissing (*command, call);
        else
            command->run (call);
    }
}

BStringList findUnknownCommands (const BStringList& rest)
{
    BStringList unknown;
    for (const auto& text : rest.list)
    {
        const auto word = text.trim();
        const bool hasDash = word.startsWith ("-") || word.startsWith ("/");
        if (! word.isEmpty() && (hasDash || unknown.list.isEmpty()))
            unknown.list.add (word);
    }
    return unknown;
}

} // namespace Tarv
