#include "platform/fonts.h"

#include <fontconfig/fontconfig.h>
#include <memory>

namespace platform
{

namespace
{

template <auto destroy>
struct Destroy
{
    template <typename Type>
    void operator() (Type* object) const
    {
        destroy (object);
    }
};

using Config = std::unique_ptr<FcConfig, Destroy<FcConfigDestroy>>;
using Pattern = std::unique_ptr<FcPattern, Destroy<FcPatternDestroy>>;
using CharSet = std::unique_ptr<FcCharSet, Destroy<FcCharSetDestroy>>;
using FontSet = std::unique_ptr<FcFontSet, Destroy<FcFontSetSortDestroy>>;

} // namespace

std::string fontFileFor (char32_t character)
{
    // Loaded here, because the library never releases a configuration that it loads by itself.
    static const Config config (FcInitLoadConfigAndFonts());

    const CharSet wanted (FcCharSetCreate());
    FcCharSetAddChar (wanted.get(), character);

    const Pattern pattern (FcPatternCreate());
    FcPatternAddString (pattern.get(), FC_FAMILY, reinterpret_cast<const FcChar8*> ("sans-serif"));
    FcPatternAddCharSet (pattern.get(), FC_CHARSET, wanted.get());
    FcPatternAddBool (pattern.get(), FC_OUTLINE, FcTrue);
    FcPatternAddBool (pattern.get(), FC_COLOR, FcFalse);
    FcConfigSubstitute (config.get(), pattern.get(), FcMatchPattern);
    FcDefaultSubstitute (pattern.get());

    FcResult result{};
    const FontSet fonts (FcFontSort (config.get(), pattern.get(), FcTrue, nullptr, &result));
    for (int i = 0; fonts != nullptr && i < fonts->nfont; ++i)
    {
        FcCharSet* characters = nullptr;
        FcBool isOutline = FcFalse;
        FcChar8* file = nullptr;
        if (FcPatternGetCharSet (fonts->fonts[i], FC_CHARSET, 0, &characters) == FcResultMatch
            && FcCharSetHasChar (characters, character)
            && FcPatternGetBool (fonts->fonts[i], FC_OUTLINE, 0, &isOutline) == FcResultMatch && isOutline
            && FcPatternGetString (fonts->fonts[i], FC_FILE, 0, &file) == FcResultMatch)
            return reinterpret_cast<const char*> (file);
    }
    return {};
}

} // namespace platform
