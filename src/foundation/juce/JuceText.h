#pragma once

#include "foundation/BString.h"

#include <juce_core/juce_core.h>

namespace Tarv
{

// If the last character of a text is incomplete, JUCE reads beyond its end. Names from the network may be cut
// anywhere, so such a text is repaired first.
inline juce::String toJuce (const BString& text)
{
    if (juce::CharPointer_UTF8::isValidString (text.c_str(), text.length()))
        return juce::String::fromUTF8 (text.c_str(), text.length());

    juce::String repaired;
    for (const auto* character = text.toUtf32(); *character != 0; ++character)
        repaired += static_cast<juce::juce_wchar> (*character);
    return repaired;
}

inline BString fromJuce (const juce::String& text)
{
    return BString (text.toRawUTF8());
}

} // namespace Tarv
