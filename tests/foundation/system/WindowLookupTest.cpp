#include "foundation/system/WindowLookup.h"

#include <gtest/gtest.h>

using platform::WindowId;

namespace
{

struct FakeWindow
{
    WindowId id;
    std::vector<WindowId> inside; // the windows that contain it
    platform::WindowDescription description;
};

constexpr bool visible = true, hidden = false, minimised = true, owned = true;

const FakeWindow desktop[] = {
    { 1, {}, { "Editor", "Song", "/opt/editor/Editor", visible } },
    { 2, { 1 }, { "Panel", "", "", visible } },
    { 3, { 1, 2 }, { "Button", "Save", "", visible } },
    { 4, { 1, 2 }, { "Button", "Save/all", "", visible } },
    { 5, { 1, 2 }, { "Button", "Button", "", visible } },
    { 6, { 1 }, { "Static", "Name", "", visible } },
    { 7, { 1 }, { "Static", "Size", "", visible } },
    { 8, { 1 }, { "", "", "", visible } },
    { 9, { 1 }, { R"(a/b[1]|c\d)", "", "", visible } },
    { 10, { 1 }, { "Long", std::string (600, 'x'), "", visible } },
    { 20, {}, { "Editor", "Other", "/opt/editor/Editor", visible } },
    { 21, { 20 }, { "Panel", "", "", visible } },
    { 30, {}, { "Mixer", "", "/usr/bin/mixer-hidden", hidden } },
    { 31, {}, { "Mixer", "", "/usr/bin/mixer-dialog", visible, ! minimised, owned } },
    { 32, {}, { "Mixer", "", "", visible } },
    { 33, {}, { "Mixer", "", "/usr/bin/mixer-gr\u00FC\u00DFe", hidden, minimised } },
};

WindowId activated = 0;

class WindowLookup : public testing::Test
{
protected:
    WindowLookup()
    {
        const auto children = [] (WindowId parent)
        {
            std::vector<WindowId> found;
            for (const auto& window : desktop)
                if (parent == 0 ? window.inside.empty()
                                : std::count (window.inside.begin(), window.inside.end(), parent) > 0)
                    found.push_back (window.id);
            return found;
        };
        const auto describe = [] (WindowId id)
        {
            for (const auto& window : desktop)
                if (window.id == id)
                    return window.description;
            return platform::WindowDescription();
        };
        Tarv::setWindowFunctions ({ children, describe,
                                    [] (WindowId id)
                                    {
                                        activated = id;
                                        return true;
                                    } });
    }
};

} // namespace

TEST (WindowLookupWithoutWindows, findsNothing)
{
    EXPECT_EQ (Tarv::findWindowByPath ("/Editor"), 0u);
    EXPECT_EQ (Tarv::findWindowByProcessName ("*", true), 0u);
    EXPECT_EQ (Tarv::getWindowProcessName (1), "");
    EXPECT_FALSE (Tarv::bringWindowToFront (1));
}

TEST_F (WindowLookup, followsPaths)
{
    const struct
    {
        std::string path;
        WindowId found;
    } cases[] = {
        { "/Editor", 1 },
        { "/Editor[1]", 20 },
        { "/Editor[ 1]/Panel", 21 },
        { "/Editor[1", 20 },
        { "/Editor[2]", 0 },
        { "/Editor[-1]", 0 },
        { "/Editor[]", 0 },
        { "/Editor[one]", 0 },
        { "/Editor[1]x", 0 },
        { "/Editor|Song", 0 }, // top-level windows are found only by their class
        { "/Editor|", 1 },
        { "/Editor/Panel/Button|Save", 3 },
        { "/Editor/Button|Save", 3 }, // a level may be left out
        { R"(/Editor/Button|Save\/all)", 4 },
        { "/Editor/Button", 5 },
        { "/Editor/Static[1]", 7 },
        { "/Editor/Static|Size", 0 },
        { "/Editor/()", 8 },
        { R"(/Editor/a\/b\[1\]\|c\\d)", 9 },
        { R"(/Editor/a\/b\[1\]\|c\d)", 0 },
        { "/Editor/Long|" + std::string (500, 'x'), 10 },
        { "/Panel", 0 },
        { "/editor", 0 },
        { "Editor", 0 },
        { "/Editor/", 0 },
        { "/Editor//Panel", 0 },
        { "/Editor\\", 0 },
        { "/", 0 },
        { "", 0 },
    };

    for (const auto& test : cases)
        EXPECT_EQ (Tarv::findWindowByPath (test.path), test.found) << test.path;
}

TEST_F (WindowLookup, findsWindowsOfPrograms)
{
    const struct
    {
        const char* name;
        bool wildcards;
        WindowId found;
    } cases[] = {
        { "Editor", false, 1 },
        { "Editor", true, 1 },
        { "editor", true, 0 },
        { "Edit", true, 0 },
        { "Edit*", false, 0 },
        { "Edit*", true, 1 },
        { "*t?r", true, 1 },
        { "*t?r?", true, 0 },
        { "**Editor**", true, 1 },
        { "?ditor", true, 1 },
        { "mixer*", true, 33 }, // not the hidden one, the dialog or the one
                                // of an unknown program
        { "mixer-gr??e", true, 33 },
        { "m*r*r??e", true, 33 },
        { "", true, 0 },
    };

    for (const auto& test : cases)
        EXPECT_EQ (Tarv::findWindowByProcessName (test.name, test.wildcards), test.found) << test.name;

    EXPECT_EQ (Tarv::getWindowProcessName (1), "Editor");
    EXPECT_TRUE (Tarv::bringWindowToFront (20));
    EXPECT_EQ (activated, 20u);
    EXPECT_FALSE (Tarv::bringWindowToFront (0));
}
