#include "gui/toolkit/look/PathMacros.h"

#include "foundation/juce/JuceText.h"
#include "foundation/system/SystemPaths.h"

juce::String expandPathMacros (const juce::String& path)
{
    return Tarv::toJuce (Tarv::expandPathPlaceholders (Tarv::fromJuce (path)));
}

juce::String getUserDocumentsPath()
{
    return expandPathMacros ("%USERDOCS%");
}
