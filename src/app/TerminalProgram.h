#pragma once

#include "app/SecondStarts.h"

// Runs the hub without windows until it is told to end. `program` is the program's name as it was typed.
// Returns the exit code.
int runInTerminal (const TypedCommands& words, const char* program);
