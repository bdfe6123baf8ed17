#pragma once

// Writes into the log when this run of the program begins, and which build it is. If the last run didn't end
// by itself, the log says that too.
void logBeginOfRun();

// Writes into the log that this run ends. `reason` completes "The program ends, because ".
void logEndOfRun (const char* reason);
