#pragma once

#include <cstdint>
#include <cstdio>
#include <optional>
#include <string>
#include <vector>

// Files, threads and facts of the operating system. Texts are UTF-8, paths use "/". Every function may
// be called on any thread.
namespace platform
{

// The modes of fopen, always binary. Null when the file can't be opened, and for a folder. A new file
// can be read by its user only. Mode "wbx" fails when the file exists.
//
// Root may work for somebody else, with sudo: what root makes in his folder belongs to him.
std::FILE* openFile (const char* path, const char* mode);

// False when it can't be made, also when it exists.
bool makeFolder (const char* path);

// Writes what the stream holds back and waits until the disk has it. False when anything failed.
bool flushToDisk (std::FILE* stream);

// Whether the path, which is no link, still leads to this open file.
bool isFileAt (std::FILE* file, const char* path);

// Full path of the running program.
std::string programPath();

// A folder that only this user can enter. It is there, and the system removes nothing from it as long as the
// program runs. Ask for it each time: when somebody else has taken its place, it is another one.
std::string temporaryFolder();

enum class Folder
{
    settings,  // the user's application data
    allUsers,  // application data that all users share
    documents, // the user's documents
    home
};

// Without "/" at its end; never empty. It may not exist.
std::string folder (Folder which);

// The name with which the user logs in; "NAME" when nobody knows it.
std::string loginName();

// Names this system to people, for example "Debian GNU/Linux 12 (bookworm)".
std::string systemName();

// The key of this system in the replies of the update service.
std::string updateSystemName();

// For example "en_US"; empty when unknown.
std::string localeName();

// A number that two running threads never share; above 0.
int32_t currentThreadId();

// For the calling thread: 1 high, 2 highest, 3 low, 4 idle, any other number normal. Without the right
// to raise it the thread stays as it is.
void setThreadPriority (int code);

// The calling thread's name in debuggers, of which Linux keeps the first 15 bytes.
void setThreadName (const char* name);

// From now on the calling thread is interrupted by no signal.
void blockSignals();

// Where the entry stands that starts a program with the desktop. It may not exist.
std::string startupEntryPath (const std::string& name, bool allUsers);

struct StartupEntry
{
    std::string name, icon, program;
    std::vector<std::string> arguments; // single words as the program gets them
};

// True only when the entry was written. The program starts in its own folder.
bool writeStartupEntry (const std::string& path, const StartupEntry& entry);

// None when it isn't there, or starts nothing.
std::optional<StartupEntry> readStartupEntry (const std::string& path);

// Shows a web address, "http://..." or "https://...", in the user's browser. False when nothing was started.
bool openUrl (const std::string& address);

} // namespace platform
