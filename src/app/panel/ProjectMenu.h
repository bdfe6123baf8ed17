#pragma once

#include <memory>
#include <vector>

struct TrayMenuFacts;

namespace Tr
{
class KsPreset;
}

// The open project's part of the menus: its presets, and whether its documentation is offered. Message thread
// only.
class ProjectMenu
{
public:
    // Call this when a project was opened or closed. It may also be called when no project is open.
    void refresh();

    // Call this before the project closes. From then on, the menus have no presets.
    void clear() { presets.clear(); }

    // Sets what the menus show of the project.
    void describe (TrayMenuFacts& facts) const;

    // Switches a preset, and remembers its state. `index` is the preset's position in the menus.
    void togglePreset (int index);

    // Switches whether the program offers the documentation of the open project.
    static void toggleDocumentation();

private:
    std::vector<std::shared_ptr<Tr::KsPreset>> presets; // those in the menus
};
