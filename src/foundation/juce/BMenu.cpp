#include "foundation/juce/BMenu.h"

#include "foundation/juce/JuceText.h"

#include <juce_gui_basics/juce_gui_basics.h>
#include <memory>

namespace Tr
{

BMenu::BMenu (const Tarv::BString& itemText, int itemId, bool isTicked, bool isEnabled) :
    text (itemText),
    id (itemId),
    ticked (isTicked),
    enabled (isEnabled)
{
}

void BMenu::addItem (const BMenu& item, bool deep)
{
    auto copy = std::make_unique<BMenu> (item.text, item.id, item.ticked, item.enabled);
    if (deep)
        for (const auto* child : item)
            copy->addItem (*child, true);
    add (copy.release());
}

BMenu* BMenu::addSubMenu (const Tarv::BString& subMenuText)
{
    auto* menu = new BMenu (subMenuText);
    add (menu);
    return menu;
}

void BMenu::addSeparator()
{
    if (! isEmpty() && ! (*this)[size() - 1]->isSeparator())
        add (new BMenu ("-"));
}

void BMenu::insertSeparator (int index)
{
    insertAt (index, new BMenu ("-"));
}

juce::PopupMenu BMenu::toPopupMenu() const
{
    juce::PopupMenu menu;
    for (const auto* child : *this)
    {
        const auto childText = Tarv::toJuce (child->text);
        if (! child->isEmpty())
            menu.addSubMenu (childText, child->toPopupMenu());
        else if (child->isSeparator())
            menu.addSeparator();
        else
            // JUCE accepts no item with the id 0. The id of a disabled item doesn't matter, because it is
            // never reported.
            menu.addItem (child->id == 0 && ! child->enabled ? -1 : child->id, childText, child->enabled,
                          child->ticked);
    }
    return menu;
}

} // namespace Tr
