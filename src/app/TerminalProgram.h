#pragma once

#include "app/SecondStarts.h"

// The hub without windows: runs in a terminal until it is told to end. Returns the code that the process ends
// with. `program` is its name as it was typed.
int runInTerminal (const Words& words, const char* program);
