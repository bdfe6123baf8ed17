#include "platform/linux/system/start_program.h"
#include "platform/notification_icon.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace platform
{

// The desktop reads marks in the text, like those of a web page. It takes the title as it is.
static std::string escape (const std::string& text)
{
    std::string escaped;
    for (const char c : text)
        if (c == '&')
            escaped += "&amp;";
        else if (c == '<')
            escaped += "&lt;";
        else if (c == '>')
            escaped += "&gt;";
        else
            escaped += c;
    return escaped;
}

static std::string readAll (int file)
{
    std::string text;
    char buffer[64];
    for (ssize_t count = 0; (count = read (file, buffer, sizeof buffer)) > 0;)
        text.append (buffer, static_cast<size_t> (count));
    close (file);
    return text;
}

bool showNotice (const std::string& title, const std::string& text, std::function<void()> clicked)
{
    int output[2];
    if (pipe2 (output, O_CLOEXEC) != 0)
        return false;

    // With an action it stays until the notice has gone, and prints the action's name.
    const auto program =
        startProgram ({ "notify-send", "--action=default=Open", "--", title, escape (text) }, output[1]);
    close (output[1]);
    if (program == 0)
    {
        close (output[0]);
        return false;
    }
    std::thread (
        [program, file = output[0], clicked = std::move (clicked)]
        {
            const bool isClicked = readAll (file).starts_with ("default");
            waitpid (program, nullptr, 0);
            if (isClicked)
                clicked();
        })
        .detach();
    return true;
}

} // namespace platform
