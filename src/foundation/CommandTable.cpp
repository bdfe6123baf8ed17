#include "foundation/CommandTable.h"

#include "foundation/BStringList.h"

#include <algorithm>

namespace Tarv
{

namespace
{

bool isCommand (const BString& argument, const BString& word)
{
    const auto text = argument.view();
    return ! text.empty() && (text[0] == '-' || text[0] == '/') && argument.substring (1).equals (word, true);
}

} // namespace

void runCommands (BStringList& arguments, const std::vector<Command>& table)
{
    auto& list = arguments.list;
    for (int i = 0; i < list.size();)
    {
        const auto typed = list[i];
        const auto command =
            std::find_if (table.begin(), table.end(),
                          [&] (const Command& candidate) { return isCommand (typed, candidate.word); });
        if (command == table.end())
        {
            ++i;
            continue;
        }

        list.removeAt (i);
        CommandCall call{ typed, {} };
        const int wanted = command->takesValue ? 1 + command->moreValues : 0;
        int found = 0;
        for (; found < wanted && i < list.size(); ++found)
        {
            if (found == 0)
                call.value = list[i];
            else
                call.moreValues.push_back (list[i]);
            list.removeAt (i);
        }
        if (found == wanted)
            command->run (call);
        else if (command->reportMissing)
            command->reportMissing (call);
    }
}

} // namespace Tarv
