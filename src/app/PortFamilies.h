#pragma once

// Registers all port families, kinds of devices and their commands with the MIDI manager and the application
// master. Call this before you use either of them.
void registerPortFamilies();
