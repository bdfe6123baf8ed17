#include "platform/system.h"

#include <filesystem>
#include <fstream>
#include <string_view>
#include <utility>

// In an entry, texts have backslashes before some characters. The words of the command line are escaped
// twice: first each word, then the whole text.

namespace platform
{

namespace
{

std::string withBackslashBefore (std::string_view characters, std::string_view text)
{
    std::string result;
    for (const char c : text)
    {
        if (characters.find (c) != characters.npos)
            result += '\\';
        result += c;
    }
    return result;
}

std::string withoutBackslashes (std::string_view text)
{
    std::string result;
    for (size_t i = 0; i < text.size(); ++i)
    {
        if (text[i] == '\\' && i + 1 < text.size())
            result += text[++i] == 's' ? ' ' : text[i];
        else
            result += text[i];
    }
    return result;
}

// Returns one word of a command line, quoted and escaped so that the desktop replaces nothing in it.
std::string toExecWord (std::string_view text)
{
    std::string word;
    for (const char c : withBackslashBefore ("\"`$\\", text))
        word += c == '%' ? std::string ("%%") : std::string (1, c);
    return '"' + word + '"';
}

std::vector<std::string> splitExecWords (std::string_view command)
{
    std::vector<std::string> words;
    bool isInWord = false, isQuoted = false;
    for (size_t i = 0; i < command.size(); ++i)
    {
        const char c = command[i];
        if (c == ' ' && ! isQuoted)
        {
            isInWord = false;
            continue;
        }
        if (! std::exchange (isInWord, true))
            words.emplace_back();
        if (c == '"')
            isQuoted = ! isQuoted;
        else if ((c == '%' || (c == '\\' && isQuoted)) && i + 1 < command.size())
        {
            // "%" and a letter is a placeholder for the desktop, and is left out.
            if (++i; c == '\\' || command[i] == '%')
                words.back() += command[i];
        }
        else
            words.back() += c;
    }
    return words;
}

} // namespace

bool writeStartupEntry (const std::string& path, const StartupEntry& entry)
{
    auto command = toExecWord (entry.program);
    for (const auto& argument : entry.arguments)
        command += ' ' + toExecWord (argument);

    // A line break would add lines of its own to the entry.
    if ((entry.name + entry.icon + command).find_first_of ("\r\n") != std::string::npos)
        return false;

    const auto programFolder = std::filesystem::path (entry.program).parent_path().string();
    const auto text = "[Desktop Entry]\nType=Application\nName=" + withBackslashBefore ("\\", entry.name)
                      + "\nIcon=" + withBackslashBefore ("\\", entry.icon)
                      + "\nExec=" + withBackslashBefore ("\\", command)
                      + "\nPath=" + withBackslashBefore ("\\", programFolder) + '\n';

    std::error_code error;
    std::filesystem::create_directories (std::filesystem::path (path).parent_path(), error);
    auto* file = openFile (path.c_str(), "wb");
    if (file == nullptr)
        return false;

    const bool written = std::fwrite (text.data(), 1, text.size(), file) == text.size();
    if (std::fclose (file) == 0 && written)
        return true;

    std::filesystem::remove (path, error);
    return false;
}

std::optional<StartupEntry> readStartupEntry (const std::string& path)
{
    StartupEntry entry;
    std::ifstream file (path);
    bool isInEntry = false;
    for (std::string line; std::getline (file, line);)
    {
        if (line.starts_with ('[') && std::exchange (isInEntry, true))
            break; // From here on, there are other commands, such as one that opens a private window.
        const auto end = line.find ('=');
        const auto key = line.substr (0, end);
        const auto value = withoutBackslashes (end == std::string::npos ? "" : line.substr (end + 1));
        if (key == "Name")
            entry.name = value;
        else if (key == "Icon")
            entry.icon = value;
        else if (key == "Exec")
            entry.arguments = splitExecWords (value);
        else if ((key == "Hidden" && value == "true")
                 || (key == "X-GNOME-Autostart-enabled" && value == "false"))
            return std::nullopt;
    }
    if (entry.arguments.empty())
        return std::nullopt;
    entry.program = std::move (entry.arguments.front());
    entry.arguments.erase (entry.arguments.begin());
    return entry;
}

} // namespace platform
