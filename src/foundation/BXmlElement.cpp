#include "foundation/BXmlElement.h"

#include "foundation/BStringList.h"

#include <algorithm>
#include <string_view>
#include <utility>

namespace Tarv
{

namespace
{

constexpr auto textAttribute = "text";

template <typename Named>
auto hasName (const BString& name)
{
    return [&name] (const Named& item) { return item.name.equals (name, true); };
}

// Writes ASCII only. Line ends are escaped too, because settings files hold the text on one line.
void writeEscaped (const BString& text, std::string& out)
{
    constexpr std::string_view plain = " .,;:-()_+=?!'#@[]/\\*%~{}"
                                       "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";

    for (const char16_t* unit = text.toWide(); *unit != 0; ++unit)
    {
        if (*unit < 0x80 && plain.find (static_cast<char> (*unit)) != std::string_view::npos)
            out += static_cast<char> (*unit);
        else if (*unit == '"')
            out += "&quot;";
        else if (*unit == '&')
            out += "&amp;";
        else if (*unit == '<')
            out += "&lt;";
        else if (*unit == '>')
            out += "&gt;";
        else
            out.append ("&#").append (std::to_string (*unit)).append (";");
    }
}

} // namespace

BXmlElement::BXmlElement (const BXmlElement& other) : name (other.name), attributes (other.attributes)
{
    children.reserve (other.children.size());
    for (const auto& child : other.children)
        children.push_back (std::make_unique<BXmlElement> (*child));
}

BXmlElement& BXmlElement::operator= (const BXmlElement& other)
{
    return *this = BXmlElement (other);
}

// The old contents are destroyed last, because `other` may be a part of them.
BXmlElement& BXmlElement::operator= (BXmlElement&& other) noexcept
{
    BXmlElement taken (std::move (other));
    std::swap (name, taken.name);
    attributes.swap (taken.attributes);
    children.swap (taken.children);
    return *this;
}

const BString* BXmlElement::findAttribute (const BString& attribute) const
{
    const auto found = std::find_if (attributes.begin(), attributes.end(), hasName<Attribute> (attribute));
    return found != attributes.end() ? &found->value : nullptr;
}

BString BXmlElement::getAttribute (const BString& attribute, const BString& dflt) const
{
    const BString* value = findAttribute (attribute);
    return value != nullptr ? *value : dflt;
}

bool BXmlElement::getBoolAttribute (const BString& attribute, bool dflt) const
{
    const BString* value = findAttribute (attribute);
    if (value == nullptr)
        return dflt;
    const BString word = value->trim();
    return ! word.isEmpty() && std::string_view ("1TYty").find (word.c_str()[0]) != std::string_view::npos;
}

void BXmlElement::setAttribute (const BString& attribute, const BString& value)
{
    const auto found = std::find_if (attributes.begin(), attributes.end(), hasName<Attribute> (attribute));
    if (found != attributes.end())
        found->value = value;
    else
        attributes.push_back ({ attribute, value });
}

void BXmlElement::setBoolAttribute (const BString& attribute, bool value)
{
    setAttribute (attribute, value ? "Y" : "N");
}

void BXmlElement::removeAttribute (const BString& attribute)
{
    const auto found = std::find_if (attributes.begin(), attributes.end(), hasName<Attribute> (attribute));
    if (found != attributes.end())
        attributes.erase (found);
}

BXmlElement* BXmlElement::addChild (const BString& child)
{
    return addChild (std::make_unique<BXmlElement> (child));
}

BXmlElement* BXmlElement::addChild (std::unique_ptr<BXmlElement> child)
{
    return children.emplace_back (std::move (child)).get();
}

BXmlElement* BXmlElement::findChild (const BString& child) const
{
    const auto found = std::find_if (children.begin(), children.end(),
                                     [&] (const auto& item) { return item->name.equals (child, true); });
    return found != children.end() ? found->get() : nullptr;
}

BXmlElement* BXmlElement::addChildWithText (const BString& child, const BString& text)
{
    if (text.isEmpty())
        return nullptr;
    BXmlElement* const added = addChild (child);
    added->addChild (BString())->setAttribute (textAttribute, text);
    return added;
}

BString BXmlElement::getChildText (const BString& child) const
{
    const BXmlElement* const found = findChild (child);
    return found != nullptr ? found->joinedText() : BString();
}

BString BXmlElement::joinedText() const
{
    BString joined;
    for (const auto& child : children)
        if (child->isText())
            joined += child->getText();
    return joined;
}

void BXmlElement::addChildrenWithText (const BString& list, const BString& item, const BStringList& texts)
{
    BXmlElement* const added = addChild (list);
    for (const auto& text : texts.list)
        added->addChildWithText (item, text);
}

int BXmlElement::getChildrenText (const BString& list, const BString& item, BStringList* texts) const
{
    texts->list.clear();
    const BXmlElement* const found = findChild (list);
    if (found == nullptr)
        return -1;
    for (const auto& child : found->children)
        if (child->name.equals (item, true))
            texts->list.add (child->joinedText());
    return texts->list.size();
}

BString BXmlElement::toText() const
{
    std::string out;
    write (out);
    return out;
}

void BXmlElement::write (std::string& out) const
{
    if (isText())
    {
        writeEscaped (getText(), out);
        return;
    }

    out.append ("<").append (name.view());
    for (const auto& attribute : attributes)
    {
        out.append (" ").append (attribute.name.view()).append ("=\"");
        writeEscaped (attribute.value, out);
        out += '"';
    }
    if (children.empty())
    {
        out += "/>";
        return;
    }
    out += '>';
    for (const auto& child : children)
        child->write (out);
    out.append ("</").append (name.view()).append (">");
}

} // namespace Tarv
