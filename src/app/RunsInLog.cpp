#include "app/RunsInLog.h"

#include "app/ProductLinks.h"
#include "foundation/BLogger.h"
#include "foundation/DateText.h"
#include "foundation/Files.h"
#include "platform/system.h"

#include <chrono>
#include <filesystem>
#include <string_view>
#include <system_error>

using Tarv::BLogger;

// Older versions wrote "It was built on", and didn't log why they ended. So their runs don't count here.
static constexpr std::string_view beginOfRun = " starts. Its build is of ";
static constexpr std::string_view endOfRun = "The program ends, because ";

// If the log has begun anew since the last start, nothing is known.
static bool hasRunWithoutEnd (std::string_view log)
{
    const auto begin = log.rfind (beginOfRun), end = log.rfind (endOfRun);
    return begin != log.npos && (end == log.npos || end < begin);
}

// Otherwise, the log of a program that was killed looks as if the program had run until its next start.
static void logMissingEnd (const Tarv::BString& path)
{
    const auto log = Tarv::readFile (path).text;
    if (! log || ! hasRunWithoutEnd (*log))
        return;
    std::error_code error;
    const auto silence = std::filesystem::file_time_type::clock::now()
                         - std::filesystem::last_write_time (path.c_str(), error);
    // Without a battery, the clock is behind after a power cut, until the network sets it. Then the log seems
    // to be from the future.
    const bool hasRestarted = silence > platform::timeSinceBoot() || silence < std::chrono::seconds (-1);
    BLogger::instance()->printf ("The last time, %s after the line above.",
                                 hasRestarted
                                     ? "the computer was switched off without a shutdown, or crashed,"
                                     : "the program crashed or was killed");
}

void logBeginOfRun()
{
    using namespace std::chrono;
    auto& logger = *BLogger::instance();
    logMissingEnd (logger.getPath());

    // The date tells builds of the same version apart. It is that of the program's file.
    std::error_code error;
    const auto built = std::filesystem::last_write_time (Tarv::getModulePath().c_str(), error);
    const auto time =
        system_clock::to_time_t (time_point_cast<system_clock::duration> (file_clock::to_sys (built)));
    logger.writeLine (Tarv::BString::format ("%s %s", productName, productVersion) + beginOfRun.data()
                      + Tarv::formatDateTime (time) + ".");
}

void logEndOfRun (const char* reason)
{
    Tarv::logInfo (Tarv::BString (endOfRun.data()) + reason + ".");
}
