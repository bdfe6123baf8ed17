#include "engine/KsMaster.h"
#include "midi/ports/MidiManager.h"

#include <algorithm>
#include <cstring>
#include <tuple>
#include <vector>

// The text of "-help".
namespace Tr
{

using Tarv::BString;

namespace
{

struct HelpGroup
{
    const char* title;
    // What its commands begin with, in the order in which they are listed. A blank ends a whole command.
    std::vector<const char*> beginnings;
};

struct HelpRow
{
    BString command, purpose;
    size_t group = 0, beginning = 0;
};

// The groups of docs/commands.md, and then the commands that a user needs most, because a terminal shows only
// the end of a long text.
std::vector<HelpGroup> makeGroups()
{
    return {
        { "The hub", { "-verbose ", "-noAutoStart ", "-openProject ", "-closeProject ", "-settings " } },
        { "Ports and routes", { "-" } }, // and what fits nowhere else
        { "Other computers with this program", { "-net" } },
        { "Network MIDI 2.0", { "-netmidi2", "-nm2" } },
        { "RTP-MIDI", { "-rtp" } },
        { "Mixers", { "-ah" } },
        { "MIDI 2.0 devices", { "-midi2" } },
        { "Every day",
          { "-list ", "-netConnect ", "-netConnectOrAccept ", "-netDisconnect ", "-netName ", "-addRoute ",
            "-delRoute ", "-autoStart ", "-close ", "-help " } },
    };
}

// Chooses the group with the longest beginning that fits.
void findGroup (HelpRow& row, const std::vector<HelpGroup>& groups)
{
    const auto command = row.command + " ";
    size_t longest = 0;
    for (size_t group = 0; group < groups.size(); ++group)
        for (size_t i = 0; i < groups[group].beginnings.size(); ++i)
            if (const char* beginning = groups[group].beginnings[i];
                std::strlen (beginning) > longest && command.startsWith (beginning))
            {
                longest = std::strlen (beginning);
                row.group = group;
                row.beginning = i;
            }
}

} // namespace

BString KsMaster::getHelp()
{
    MidiManager::instance(); // creates the port families, which have commands
    Tarv::BStringList words;
    words.list.add ("-help");
    parseOptions (words);
    executeCommand (words);

    const auto groups = makeGroups();
    std::vector<HelpRow> rows;
    std::vector<int> widths (groups.size());
    for (const auto& text : words.list)
        if (const int tab = text.indexOf ("\t"); tab > 0)
        {
            HelpRow row{ text.substring (0, tab), text.substring (tab + 1) };
            findGroup (row, groups);
            widths[row.group] = std::max (widths[row.group], tab);
            rows.push_back (row);
        }
    std::sort (rows.begin(), rows.end(),
               [] (const auto& a, const auto& b)
               {
                   return std::tuple (a.group, a.beginning, a.command.compareNatural (b.command, true))
                          < std::tuple (b.group, b.beginning, 0);
               });

    BString text;
    for (size_t group = 0; group < groups.size(); ++group)
    {
        text += BString::format ("%s%s:\n", group == 0 ? "" : "\n", groups[group].title);
        for (const auto& row : rows)
            if (row.group == group)
                text +=
                    BString::format ("%-*s  %s\n", widths[group], row.command.c_str(), row.purpose.c_str());
    }
    return text + "\nThe running program is called the hub.\n";
}

} // namespace Tr
