#include "gui/toolkit/look/Typefaces.h"

#if JUCE_MAJOR_VERSION >= 8 // TypefacesBeforeJuce8.cpp is for older ones.

#include "gui/BuiltInFiles.h"

juce::Typeface::Ptr programTypeface (bool bold)
{
    if (bold)
        return juce::Typeface::createSystemTypefaceFor (BuiltInFiles::InterSemiBold_otf,
                                                        BuiltInFiles::InterSemiBold_otfSize);
    return juce::Typeface::createSystemTypefaceFor (BuiltInFiles::InterRegular_otf,
                                                    BuiltInFiles::InterRegular_otfSize);
}

#endif
