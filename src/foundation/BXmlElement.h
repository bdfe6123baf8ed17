#pragma once

#include "foundation/BString.h"

#include <memory>
#include <vector>

namespace Tarv
{

class BStringList;

// A node of an XML tree with its attributes and, owned, its children. Character data stands in nodes of
// their own, which have no name and an attribute "text". Names are found ignoring case.
class BXmlElement
{
public:
    struct Attribute
    {
        BString name;
        BString value;
    };

    BString name;
    std::vector<Attribute> attributes;
    std::vector<std::unique_ptr<BXmlElement>> children;

    explicit BXmlElement (const BString& nameOfElement = {}) : name (nameOfElement) {}

    BXmlElement (const BXmlElement& other);
    BXmlElement (BXmlElement&& other) noexcept = default;
    ~BXmlElement() = default;
    BXmlElement& operator= (const BXmlElement& other); // also from an own child
    BXmlElement& operator= (BXmlElement&& other) noexcept;

    bool isText() const { return name.isEmpty(); }

    const BString* findAttribute (const BString& attribute) const; // null when absent
    BString getAttribute (const BString& attribute, const BString& dflt = {}) const;
    bool getBoolAttribute (const BString& attribute, bool dflt) const; // "1", "Y", "true"... are true
    void setAttribute (const BString& attribute, const BString& value);
    void setBoolAttribute (const BString& attribute, bool value); // "Y" or "N"
    void removeAttribute (const BString& attribute);

    BXmlElement* addChild (const BString& child);
    BXmlElement* addChild (std::unique_ptr<BXmlElement> child);
    BXmlElement* findChild (const BString& child) const; // the first of that name, or null

    // The text of a text node.
    BString getText() const { return getAttribute ("text"); }

    // Children that hold one text each. An empty text adds no child and gives null.
    BXmlElement* addChildWithText (const BString& child, const BString& text);
    BString getChildText (const BString& child) const;

    // A child that holds a list of such children. Reading returns their number, -1 without a list.
    void addChildrenWithText (const BString& list, const BString& item, const BStringList& texts);
    int getChildrenText (const BString& list, const BString& item, BStringList* texts) const;

    // The tree on one line, in ASCII, without an XML declaration.
    BString toText() const;

private:
    BString joinedText() const;
    void write (std::string& out) const;
};

} // namespace Tarv
