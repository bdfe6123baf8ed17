#include "platform/linux/system/start_program.h"
#include "platform/system.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <sstream>
#include <string_view>
#include <strings.h>
#include <sys/wait.h>
#include <thread>

namespace platform
{

static bool startsWith (const std::string& text, std::string_view start)
{
    return text.size() > start.size() && strncasecmp (text.data(), start.data(), start.size()) == 0;
}

bool openUrl (const std::string& address)
{
    if (! startsWith (address, "http://") && ! startsWith (address, "https://"))
        return false;

    const auto browser = startProgram ({ "xdg-open", address });
    if (browser != 0)
        std::thread ([browser] { waitpid (browser, nullptr, 0); }).detach();
    return browser != 0;
}

// Returns the first line that a command prints, or an empty text.
static std::string readAnswer (const char* command)
{
    std::string answer;
    if (auto* output = popen (command, "re"))
    {
        for (int c = 0; (c = std::fgetc (output)) != EOF && c != '\n';)
            answer += static_cast<char> (c);
        pclose (output);
    }
    return answer;
}

// Returns the command line that shows a page in the user's browser. xdg-open would take the program for HTML
// files, which may be a text editor.
static std::vector<std::string> findBrowser (const std::string& page)
{
    const auto read = [] (const char* variable, const std::string& usual)
    {
        const char* value = std::getenv (variable);
        return value != nullptr && *value != 0 ? value : usual;
    };
    const auto browser = readAnswer ("xdg-mime query default x-scheme-handler/https 2>/dev/null");
    std::istringstream folders (read ("XDG_DATA_HOME", folder (Folder::home) + "/.local/share") + ':'
                                + read ("XDG_DATA_DIRS", "/usr/local/share:/usr/share"));
    for (std::string folder; ! browser.empty() && std::getline (folders, folder, ':');)
        if (const auto entry = readStartupEntry (folder + "/applications/" + browser))
        {
            auto words = entry->arguments;
            words.insert (words.begin(), entry->program);
            if (std::find (words.begin(), words.end(), "") == words.end())
                words.emplace_back();
            std::replace (words.begin(), words.end(), std::string(), page); // was "%u"
            return words;
        }
    return { "xdg-open", page };
}

// Returns whether the program has done its work. Some programs end at once, others when the user closes
// them. By then, it doesn't matter whether they end with an error.
static bool hasWorked (std::vector<std::string> words)
{
    constexpr std::chrono::seconds longestStart (30);
    const auto start = std::chrono::steady_clock::now();
    const auto program = startProgram (std::move (words));
    int result = 0;
    return program != 0 && waitpid (program, &result, 0) == program
           && (result == 0 || std::chrono::steady_clock::now() - start > longestStart);
}

void openPage (const std::string& page, std::function<void()> failed)
{
    std::thread (
        [page, failed = std::move (failed)]
        {
            // The browser gets a unit of its own. Otherwise, if it used up the memory, systemd would end all
            // programs in the unit of this one. Some computers have no systemd, or not for this user.
            const std::vector<std::string> unit{ "systemd-run", "--user", "--scope", "--quiet" };
            auto trial = unit, words = findBrowser (page);
            trial.emplace_back ("true");
            if (hasWorked (std::move (trial)))
                words.insert (words.begin(), unit.begin(), unit.end());
            if (! hasWorked (std::move (words)) && ! hasWorked ({ "xdg-open", page }))
                failed();
        })
        .detach();
}

} // namespace platform
