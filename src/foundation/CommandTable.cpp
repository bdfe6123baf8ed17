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
        if (! command->takesValue)
        {
            command->run ({ typed, {} });
        }
        else if (i < list.size())
        {
            const auto value = list[i];
            list.removeAt (i);
            command->run ({ typed, value });
        }
        else if (command->reportMissing)
        {
            command->reportMissing ({ typed, {} });
        }
    }
}

} // namespace Tarv
