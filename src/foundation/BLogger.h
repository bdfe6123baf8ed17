#pragma once

#include "foundation/BString.h"
#include "foundation/ErrorMessageCallback.h"
#include "platform/lock.h"

#include <atomic>
#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>

namespace Tarv
{

// Adds a text that may come from the network: anybody there chooses names that are told to people. They must
// not give orders to a terminal, nor look like a message of their own.
void appendPlain (std::string& line, std::string_view text);

// Writes messages with a time stamp to the log file. It receives what is logged once it was added with
// ErrorMessageCallback::addGlobal. Any thread may use it.
//
// A file that has grown past the limit becomes the backup, "app1.log" for "app.log", and a new one starts.
// The logger outlives the other singletons, so that their end can be logged.
class BLogger : public ErrorMessageCallback
{
public:
    static BLogger* instance();
    static BLogger* getExisting();

    BLogger() = default;
    ~BLogger() override;

    // The file is opened with the next line. An empty path means no file.
    void setPath (const BString& newPath);
    BString getPath() const;

    // NAME.log in the temporary folder of this user, where NAME is that of the program. When that folder
    // gets lost, the log goes on in the next one.
    void setDefaultLogFile();

    std::atomic<int> levelLimit{ 3 }; // Messages above it are not written.
    std::atomic<int32_t> sizeLimit{ 0x100000 };
    std::atomic<bool> timestamps{ true }; // Off: the text alone.
    std::atomic<bool> dateForm{ true };   // Off: milliseconds since the start of the program.

    // Not used by the logger. Network transports read them to decide what they log: all traffic, and
    // pings too.
    std::atomic<bool> logIO{ false };
    std::atomic<bool> logIOPing{ false };

    void onMessage (int level, const BString& text) override;

    // To the file whatever the level.
    [[gnu::format (printf, 2, 3)]] void printf (const char* pattern, ...);

    void writeLine (const BString& text);

private:
    void appendToFile (const std::string& line);
    void closeFile() REQUIRES (lock);
    void closeVanishedFile() REQUIRES (lock);
    void openFile() REQUIRES (lock);
    void makeBackup() REQUIRES (lock);

    mutable Mutex lock;
    BString path GUARDED_BY (lock);
    bool isDefault GUARDED_BY (lock) = false;
    std::FILE* file GUARDED_BY (lock) = nullptr;
};

} // namespace Tarv
