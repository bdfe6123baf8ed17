#pragma once

#include <juce_core/juce_core.h>

// Like Tarv::expandPathPlaceholders. Not used yet.
juce::String expandPathMacros (const juce::String& path);

// Returns an empty text if the path is unknown. Not used yet.
juce::String getUserDocumentsPath();
