#pragma once

#include "foundation/BStringList.h"
#include "platform/second_start.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

// One hub runs for each user: what later starts are told, it does.

using Words = std::vector<std::string>;

Tarv::BStringList toList (const Words& words);

using SecondStartPointer = std::shared_ptr<platform::SecondStart>;

// None when this start is the hub, else the code that it ends with. Later starts are answered by the function
// on the main thread.
std::optional<int> becomeTheHub (const Words& words, void (*answer) (const SecondStartPointer&));
