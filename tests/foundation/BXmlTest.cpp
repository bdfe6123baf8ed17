// ctest: address-only
#include "foundation/BStringList.h"
#include "foundation/BXmlElement.h"
#include "foundation/BXmlParser.h"

#include <ctime>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <unistd.h>

using Tarv::BString;
using Tarv::BXmlElement;
using Tarv::BXmlParser;

namespace
{

struct Result
{
    std::string text; // of the tree that was read, or "none"
    std::string error;
    std::string doctype;
};

Result read (const BString& document)
{
    BXmlParser parser;
    parser.text = document;
    const auto root = parser.parse();
    return { root != nullptr ? root->toText().c_str() : "none", parser.getErrorText().c_str(),
             parser.getDoctype().c_str() };
}

} // namespace

TEST (BXml, IsReadWithMuchForgiven)
{
    const struct
    {
        const char* document;
        const char* text;
        const char* error;
    } cases[] = {
        { "<?xml version=\"1.0\"?><!-- <x> --><a/>", "<a/>", "" },
        { "\uFEFF<?xml?> junk <a/> behind", "<a/>", "" },
        { "<a b='1' C = \"x &amp; y\"/>", "<a b=\"1\" C=\"x &amp; y\"/>", "" },
        { "<a> <b>t</c> u <!-- --> <d/></a>", "<a><b>t</b>u<d/></a>", "" },
        { "<a>  x &#65;&#x42;&LT; </a>", "<a>x AB&lt;</a>", "" },
        { "<a><![CDATA[ <x> ]]></a>", "<a> &lt;x&gt; </a>", "" },
        { "<a><![CDATA[<?xml <!DOCTYPE <b>]]></a>", "<a>&lt;?xml &lt;!DOCTYPE &lt;b&gt;</a>", "" },
        { "<a>&#55357;&#56832;&#x1F600;</a>", "<a>&#55357;&#56832;&#55357;&#56832;</a>", "" },
        { "<a>x&#55357;y&#56832;&#0;</a>", "<a>xy</a>", "" },
        { "<a>&#99999999999;&#x110000;z</a>", "<a>z</a>", "" },
        { "<a>&name;</a>", "<a>name</a>", "DTD entities not supported" },
        { "<a>&#name;</a>", "<a>&amp;#name;</a>", "illegal escape sequence" },
        { "<a>&#x41g;</a>", "<a>Ag;</a>", "illegal escape sequence" },
        { "<a>1&<b>2</b><c/>;3</a>", "<a>13<b>2</b><c/></a>", "DTD entities not supported" },
        { "<a b=c>d</a>", "<a/>", "" },
        { "<a", "<a/>", "" },

        { "", "none", "not enough input" },
        { " text ", "none", "not enough input" },
        { "<?xml <a/>", "none", "incorrect xml header" },
        { "<a><></></a>", "none", "tag name missing" },
        { "<a b='x", "none", "unmatched quotes" },
        { "<a $/>", "none", "illegal character found in a: '$'" },
        { "<a><b></b>", "none", "unmatched tags" },
        { "<a>text", "none", "unmatched tags" },
        { "<a>Tom & Jerry</a>", "none", "unmatched tags" },
        { "<a><![CDATA[x</a>", "none", "unterminated CDATA section" },
        // After a fatal error, nothing that follows makes the document valid again.
        { "<a><b $></b>&x;</a>", "none", "illegal character found in b: '$'" },
        { "<a>&<b $/>;&x;</a>", "none", "illegal character found in b: '$'" },
    };

    for (const auto& c : cases)
    {
        const auto result = read (c.document);
        EXPECT_EQ (result.text, c.text) << c.document;
        EXPECT_EQ (result.error, c.error) << c.document;
    }
    EXPECT_EQ (read ("<!DOCTYPE x [ <!ENTITY y \"z\"> ] ><a/>").doctype, "x [ <!ENTITY y \"z\"> ]");
}

TEST (BXml, KeepsTextsThroughWritingAndReading)
{
    const BString name ("\u00E9\U0001F600 \"&<>' $^`|\t and\r\n[keys]=1");
    BXmlElement root ("Root");
    root.setAttribute ("Name", name);
    root.setAttribute ("name", name + "2"); // the same attribute, because case is ignored
    root.addChildWithText ("Item", name);
    Tarv::BStringList texts;
    texts.list = { "one", "", name };
    root.addChildrenWithText ("List", "Text", texts);
    root.addChildrenWithText ("Empty", "Text", Tarv::BStringList());

    const BString text = root.toText();
    for (const char c : text.view())
        EXPECT_TRUE (c >= 32 && c < 127);

    BXmlParser parser;
    parser.text = text;
    const auto copy = parser.parse();
    ASSERT_NE (copy, nullptr);
    EXPECT_EQ (copy->toText(), text);
    EXPECT_EQ (copy->getAttribute ("NAME"), name + "2");
    EXPECT_EQ (copy->getChildText ("item"), name);
    EXPECT_EQ (copy->getChildrenText ("list", "text", &texts), 2);
    EXPECT_EQ (texts.join(), "one\n" + name + "\n");
    EXPECT_EQ (copy->getChildrenText ("empty", "text", &texts), 0);
    EXPECT_EQ (copy->getChildrenText ("missing", "text", &texts), -1);
    EXPECT_EQ (copy->addChildWithText ("x", ""), nullptr);
}

TEST (BXml, ReadsAttributesAsTheirUsersDo)
{
    BXmlElement element ("e");
    for (const auto& [value, expected] : { std::pair ("  yes", true),
                                           { "1", true },
                                           { "True", true },
                                           { "no", false },
                                           { "", false },
                                           { "0", false } })
    {
        element.setAttribute ("flag", value);
        EXPECT_EQ (element.getBoolAttribute ("Flag", ! expected), expected) << value;
    }
    element.setBoolAttribute ("flag", true);
    EXPECT_EQ (element.getAttribute ("flag"), "Y");
    element.removeAttribute ("FLAG");
    EXPECT_TRUE (element.getBoolAttribute ("flag", true));
    EXPECT_EQ (element.getAttribute ("flag", "default"), "default");
}

TEST (BXml, IsAssignedFromItsOwnChild)
{
    BXmlElement element ("a");
    element.addChild ("b")->addChildWithText ("c", "text");
    element = *element.findChild ("b");
    EXPECT_EQ (element.toText(), "<b><c>text</c></b>");
    element = std::move (*element.findChild ("c"));
    EXPECT_EQ (element.toText(), "<c>text</c>");
}

TEST (BXml, HostileTextDoesNoHarm)
{
    const auto repeated = [] (const std::string& part, int n)
    {
        std::string text;
        while (n-- > 0)
            text += part;
        return text;
    };
    EXPECT_EQ (read (repeated ("<a>", 256) + repeated ("</a>", 256)).error, "");
    EXPECT_EQ (read (repeated ("<a>", 257) + repeated ("</a>", 257)).error, "elements nested too deeply");
    EXPECT_EQ (read (repeated ("<a>", 100000)).error, "elements nested too deeply");
    EXPECT_EQ (read ("<a>&" + repeated ("<a>", 100000) + ";").error, "elements nested too deeply");
    EXPECT_EQ (read ("<a b='" + repeated ("&", 1000000)).error, "unmatched quotes");
    EXPECT_EQ (read ("<a>" + repeated ("<b/>", 300000) + "</a>").error, "");

    const auto start = std::clock(); // processor time, because other programs may be running
    EXPECT_EQ (read ("<a>" + repeated ("&#", 1000000) + ";</a>").error, "illegal escape sequence");
    EXPECT_LT (std::clock() - start, 8 * CLOCKS_PER_SEC);

    const std::string document =
        "<?xml v?><!DOCTYPE x><r a=\"1&#55357;&#56832;\"><!-- c --><b>&amp;t</b><![CDATA[d]]>&<e/>;</r>";
    for (size_t length = 0; length < document.size(); ++length)
    {
        const auto result = read (document.substr (0, length));
        EXPECT_TRUE (result.text != "none" || ! result.error.empty()) << length;
    }
}

TEST (BXml, IsReadFromAFile)
{
    const auto path = std::filesystem::temp_directory_path() / "test.xml";
    std::ofstream (path) << "<a/>";
    BXmlParser parser;
    parser.fileName = path.string();
    const auto root = parser.parse();
    ASSERT_NE (root, nullptr);
    EXPECT_EQ (root->name, "a");
}
