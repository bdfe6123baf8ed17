#include "app/Terminal.h"

#include <cstdio>
#include <gtest/gtest.h>
#include <string>
#include <unistd.h>
#include <vector>

namespace
{

// Stands for the terminal in which the program runs.
class Screen
{
public:
    Screen()
    {
        std::fflush (stdout);
        int ends[2] = {};
        EXPECT_EQ (pipe (ends), 0);
        dup2 (ends[1], STDOUT_FILENO);
        close (ends[1]);
        shown = fdopen (ends[0], "r");
    }

    ~Screen()
    {
        dup2 (usual, STDOUT_FILENO);
        close (usual);
        std::fclose (shown);
    }

    Screen (const Screen&) = delete;
    Screen& operator= (const Screen&) = delete;

    // Returns all lines up to this one, without their times.
    std::vector<std::string> readUntil (const std::string& last) const
    {
        std::vector<std::string> lines;
        for (char line[200];
             (lines.empty() || lines.back() != last) && std::fgets (line, sizeof line, shown);)
            lines.push_back (std::string (line).substr (9, std::string (line).size() - 10));
        return lines;
    }

private:
    const int usual = dup (STDOUT_FILENO);
    std::FILE* shown = nullptr;
};

} // namespace

// Nothing else has a line, so there are no lines while the peer is absent.
TEST (Terminal, tellsAgainOfAPeerThatIsBack)
{
    const Screen screen;
    Terminal terminal;
    const StatusLines present{ { "netConnect Stage", "Stage is there." } };
    int count = 0;
    for (const auto& lines : { present, present, {}, present, present })
    {
        terminal.show (lines);
        terminal.say ("next"); // when this is shown, the terminal has taken the lines
        for (const auto& line : screen.readUntil ("next"))
            count += line == "Stage is there.";
    }
    EXPECT_EQ (count, 2);
}
