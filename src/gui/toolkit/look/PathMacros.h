#pragma once

#include <juce_core/juce_core.h>

// As Tarv::expandPathPlaceholders.
juce::String expandPathMacros (const juce::String& path);

// Empty when unknown.
juce::String getUserDocumentsPath();
