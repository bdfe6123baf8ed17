#pragma once

// Makes the pictures that are built into the program known to Tarv::loadResourceData. Once, at the start of
// the program and of tests, before other threads ask for one.
void installPictures();
