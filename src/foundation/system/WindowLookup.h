#pragma once

#include "foundation/BString.h"
#include "platform/other_windows.h"

#include <vector>

namespace Tarv
{

// Finds a window of any program and brings it to the front. Any thread.
//
// A window path names the class of a top-level window, then of windows anywhere inside of it:
//
//     /Editor/Button|Save as/List[2]
//
// Below the top level the title belongs to it, unless there is none, it equals the class, or the class is
// "Static". A number picks one of several matches, from 0 on, the front one first. Within a name the
// characters "/", "[", "\", "]" and "|" have a backslash in front; an empty class is written "()".
//
// Nothing calls this yet.
platform::WindowId findWindowByPath (const BString& path); // 0 when there is none

// The file name of the program that a top-level window belongs to, or empty.
BString getWindowProcessName (platform::WindowId window);

// The front window of the program with this file name, or 0. Hidden windows and dialogs don't count. With
// wildcards, "*" stands for any text and "?" for one character.
platform::WindowId findWindowByProcessName (const BString& name, bool allowWildcards);

// True when the window is in front afterwards.
bool bringWindowToFront (platform::WindowId window);

// What knows the windows. The program names the functions of platform/other_windows.h at its start, before
// other threads ask; until then there are no windows. So nothing here needs a window system to link:
//
//     setWindowFunctions ({ platform::childWindows, platform::describeWindow, platform::activateWindow });
struct WindowFunctions
{
    std::vector<platform::WindowId> (*children) (platform::WindowId parent) = nullptr;
    platform::WindowDescription (*describe) (platform::WindowId window) = nullptr;
    bool (*activate) (platform::WindowId window) = nullptr;
};

void setWindowFunctions (const WindowFunctions& functions);

} // namespace Tarv
