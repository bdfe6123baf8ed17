#pragma once

#include "foundation/BString.h"
#include "foundation/BXmlElement.h"

#include <memory>

namespace Tarv
{

// Reads one element tree from a text. It forgives much: names of end tags are not compared, and what
// follows the root element is ignored. Fill text, or fileName, then call parse.
class BXmlParser
{
public:
    BString text;
    BString fileName; // read when text is empty
    int startOffset = 0;

    // Null when the text holds no sound document; the error text tells why.
    std::unique_ptr<BXmlElement> parse();

    // Set also for small faults that parse passes over, such as unknown entities.
    const BString& getErrorText() const { return errorText; }

    const BString& getDoctype() const { return doctype; } // what stands in <!DOCTYPE ...>

private:
    class Reader;

    BString errorText;
    BString doctype;
};

} // namespace Tarv
