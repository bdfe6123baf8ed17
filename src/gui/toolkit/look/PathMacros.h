#pragma once

#include <juce_core/juce_core.h>

// As Tarv::expandPathPlaceholders. Nothing calls this yet.
juce::String expandPathMacros (const juce::String& path);

// Empty when unknown. Nothing calls this yet.
juce::String getUserDocumentsPath();
