#include "platform/terminal.h"

#include <cerrno>
#include <unistd.h>

namespace platform
{

bool writeToTerminal (std::string_view text)
{
    while (! text.empty())
    {
        const auto count = ::write (STDOUT_FILENO, text.data(), text.size());
        if (count < 0 && errno != EINTR)
            return false;
        text.remove_prefix (count < 0 ? 0 : static_cast<size_t> (count));
    }
    return true;
}

} // namespace platform
