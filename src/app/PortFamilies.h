#pragma once

// Makes all port families, kinds of devices and their commands known to the MIDI manager and to the
// application master. The program calls it before anything else of them.
void registerPortFamilies();
