#pragma once

// Registers the built-in pictures with Tarv::loadResourceData. Call this once, when the program or a test
// starts, before other threads load pictures.
void installPictures();
