#include "app/Terminal.h"

#include "app/StartAnswers.h"
#include "foundation/BLogger.h"
#include "foundation/CommandTable.h"
#include "midi/master/KsMasterBase.h"
#include "platform/lock.h"
#include "platform/terminal.h"

#include <chrono>
#include <ctime>
#include <map>
#include <optional>
#include <string>
#include <utility>

using Tarv::BString;

// Limit for the text that the terminal hasn't taken yet, in bytes.
static constexpr size_t maxQueued = 64 * 1024;

// The text that is still to be written, and the thread that writes it.
class Terminal::Output
{
public:
    static std::shared_ptr<Output> start()
    {
        const auto output = std::make_shared<Output>();
        Tarv::runDetached ("Terminal", [output] { output->write(); });
        return output;
    }

    void add (const BString& text)
    {
        std::string line = timeOfDay();
        Tarv::appendPlain (line, text.view());
        const Lock hold (lock);
        if (waiting.size() + line.size() < maxQueued)
            waiting += line + '\n';
        changed.notify_all();
    }

    // Lines that the terminal shows already aren't written again.
    void show (const StatusLines& lines)
    {
        const Lock hold (lock);
        wanted = lines;
        changed.notify_all();
    }

    void finish()
    {
        Lock hold (lock);
        isEnding = true;
        changed.notify_all();
        changed.wait_for (hold, std::chrono::milliseconds (500),
                          [this]() REQUIRES (lock) { return hasEnded; });
    }

private:
    using Known = std::map<BString, StatusLine>; // by subject

    static std::string timeOfDay()
    {
        const auto now = std::time (nullptr);
        std::tm local{};
        localtime_r (&now, &local);
        char text[16];
        std::strftime (text, sizeof text, "%H:%M:%S ", &local);
        return text;
    }

    // Returns the waiting text, and all lines that differ from what the terminal shows.
    std::string takeNews() REQUIRES (lock)
    {
        auto text = std::exchange (waiting, {});
        const auto lines = std::exchange (wanted, {});
        if (! lines)
            return text;
        Known now;
        for (const auto& line : *lines)
        {
            const auto& before = shown[line.subject];
            if (! line.text.isEmpty() && ! (before == line))
                text.append (timeOfDay()).append (line.text.view()) += '\n';
            now[line.subject] = line.text.isEmpty() ? before : line;
        }
        shown = std::move (now);
        return text;
    }

    void write()
    {
        Lock hold (lock);
        for (bool isRead = true; isRead;)
        {
            const auto text = takeNews();
            if (text.empty() && isEnding)
                break;
            if (text.empty())
                changed.wait (hold);
            hold.unlock();
            isRead = platform::writeToTerminal (text);
            hold.lock();
        }
        hasEnded = true;
        changed.notify_all();
    }

    Mutex lock;
    Condition changed;
    std::string waiting GUARDED_BY (lock);
    std::optional<StatusLines> wanted GUARDED_BY (lock); // null: no new ones since the last look
    Known shown GUARDED_BY (lock);
    bool isEnding GUARDED_BY (lock) = false;
    bool hasEnded GUARDED_BY (lock) = false;
};

Terminal::Terminal() : output (Output::start())
{
    addGlobal (this);
}

Terminal::~Terminal()
{
    removeGlobal (this);
    output->finish();
}

void Terminal::say (const BString& line)
{
    output->add (line);
}

void Terminal::show (const StatusLines& lines)
{
    output->show (lines);
}

void Terminal::onMessage (int level, const BString& text)
{
    const bool isVerbose = Tr::KsMasterBase::isVerbose() && level <= Tarv::BLogger::instance()->levelLimit;
    bool isNew = Tarv::isRemarkOnCommand() && ! StartAnswers::isCollecting();
    if (level <= 1 || Tarv::CommandMistake::isBeingReported())
    {
        ++errorCount;
        const Lock hold (lock);
        if (errors.size() > 1000)
            errors.clear();
        isNew = errors.insert (text).second && ! StartAnswers::isCollecting();
    }
    if (isNew || isVerbose)
        output->add (text);
}
