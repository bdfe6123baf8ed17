#include "gui/toolkit/boxes/BoxRules.h"

#include "foundation/ProductName.h"

namespace boxRules
{

using DialogBoxW::ButtonKind;

juce::String titleToShow (const juce::String& title)
{
    const juce::String program (Tarv::productName);
    if (title.isEmpty())
        return program;
    return title.contains (program) ? title : program + " - " + title;
}

juce::String defaultText (ButtonKind kind)
{
    switch (kind)
    {
        case ButtonKind::cancel:
            return "cancel";
        case ButtonKind::yes:
            return "yes";
        case ButtonKind::no:
            return "no";
        case ButtonKind::ok:
            return "ok";
        case ButtonKind::yesToAll:
            return "yes to all";
        case ButtonKind::noToAll:
            return "no to all";
        case ButtonKind::cancelAll:
            return "cancel all";
        case ButtonKind::first:
        case ButtonKind::second:
        case ButtonKind::third:
            break;
    }
    return {};
}

bool isConfirmed (ButtonKind button)
{
    return button == ButtonKind::yes || button == ButtonKind::ok || button == ButtonKind::yesToAll;
}

static juce::KeyPress letterOf (const juce::String& text)
{
    return juce::KeyPress (static_cast<int> (juce::CharacterFunctions::toLowerCase (text[0])));
}

std::vector<Shortcuts> shortcutsFor (const std::vector<juce::String>& buttonTexts)
{
    const juce::KeyPress returnKey (juce::KeyPress::returnKey), escape (juce::KeyPress::escapeKey);
    std::vector<Shortcuts> keys (buttonTexts.size());
    if (keys.empty())
        return keys;
    if (keys.size() == 1)
        return { { returnKey, escape } };

    keys[0].second = letterOf (buttonTexts[0]);
    keys[1].second = letterOf (buttonTexts[1]);
    if (keys[0].second == keys[1].second)
        keys[1].second = {};
    if (keys.size() == 2)
        keys[0].first = returnKey;
    keys.back().first = escape;
    return keys;
}

} // namespace boxRules
