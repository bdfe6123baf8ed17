#include "foundation/system/Resources.h"

#include <cstring>
#include <gtest/gtest.h>
#include <string>

using namespace Tarv;

// The form in which the program's files are compiled in.
namespace BinaryData
{
static const char* namedResourceList[] = { "close_button_svg", "close_button_png" };
static const char* originalFilenames[] = { "Close button.svg", "Close button.png" };

static const char* getNamedResource (const char* name, int& size)
{
    const char* data = std::strcmp (name, "close_button_svg") == 0 ? "<svg/>" : "\x89PNG";
    size = static_cast<int> (std::strlen (data));
    return data;
}
} // namespace BinaryData

TEST (Resources, areFoundByTheirFileName)
{
    EXPECT_EQ (loadResourceData ("Close button.svg").data, nullptr);
    setResources (
        { 2, BinaryData::namedResourceList, BinaryData::originalFilenames, BinaryData::getNamedResource });

    for (const auto& [name, content] : {
             std::pair<const char*, const char*>{ "Close button.svg", "<svg/>" },
             { "CLOSE BUTTON.PNG", "\x89PNG" },
             { "icons/close button.Svg", "<svg/>" },
             { "close_button_svg", nullptr },
             { "Close button", nullptr },
             { "", nullptr },
         })
    {
        const auto found = loadResourceData (name);
        ASSERT_EQ (found.data == nullptr, content == nullptr) << name;
        EXPECT_EQ (std::string (static_cast<const char*> (found.data), found.size), content ? content : "")
            << name;
    }
}
