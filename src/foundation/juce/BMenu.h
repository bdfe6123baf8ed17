#pragma once

#include "foundation/BOwnedList.h"
#include "foundation/BString.h"

namespace juce
{
class PopupMenu;
}

namespace Tr
{

// A menu that knows no toolkit. An item with children is a sub-menu; it owns them.
class BMenu : public Tarv::BOwnedList<BMenu*>
{
public:
    BMenu() = default;
    explicit BMenu (const Tarv::BString& itemText, int itemId = 0, bool isTicked = false,
                    bool isEnabled = true);

    Tarv::BString text; // "-" without children is a separator.
    int id = 0;         // Reported when the item is chosen. 0 for separators and sub-menus.
    bool ticked = false;
    bool enabled = true;

    // Appends a copy, with its children only when deep. A menu may be added to itself.
    void addItem (const BMenu& item, bool deep = false);

    // Returns the new item, for children to be added.
    BMenu* addSubMenu (const Tarv::BString& subMenuText);

    // Not at the top and not below another separator.
    void addSeparator();

    // Before the item at the index; one outside the menu means its nearest end. Nothing calls this yet.
    void insertSeparator (int index);

    juce::PopupMenu toPopupMenu() const;

private:
    bool isSeparator() const { return isEmpty() && text == "-"; }
};

} // namespace Tr
