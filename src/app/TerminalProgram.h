#pragma once

#include "app/SecondStarts.h"

// The hub without windows: runs in a terminal until it is told to end.
namespace TerminalProgram
{

// Returns the code that the process ends with. `program` is its name as it was typed.
int run (const Words& words, const char* program);

void answer (const SecondStartPointer& start);

int printHelp();

} // namespace TerminalProgram
