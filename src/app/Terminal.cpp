#include "app/Terminal.h"

#include "foundation/BLogger.h"
#include "foundation/Clock.h"
#include "foundation/CommandTable.h"
#include "midi/master/KsMasterBase.h"
#include "platform/terminal.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <ctime>
#include <deque>
#include <string>
#include <utility>

using Tarv::BString;

static constexpr size_t mostWaiting = 64 * 1024; // bytes that the terminal does not take

// What is still to be written, and the thread that does it.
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
        const std::lock_guard hold (lock);
        if (waiting.size() + line.size() < mostWaiting)
            waiting += line + '\n';
        changed.notify_all();
    }

    // These count from now on. What was said before is not said again.
    void show (const StatusLines& lines)
    {
        const std::lock_guard hold (lock);
        wanted = lines;
        changed.notify_all();
    }

    void finish()
    {
        std::unique_lock hold (lock);
        isEnding = true;
        changed.notify_all();
        changed.wait_for (hold, std::chrono::seconds (1), [this] { return hasEnded; });
    }

private:
    static std::string timeOfDay()
    {
        const auto now = std::time (nullptr);
        std::tm local{};
        localtime_r (&now, &local);
        char text[16];
        std::strftime (text, sizeof text, "%H:%M:%S ", &local);
        return text;
    }

    // With the lock held: all lines that differ from what the terminal shows.
    std::string takeNews()
    {
        auto text = std::exchange (waiting, {});
        Texts now;
        for (const auto& [subject, line] : wanted)
        {
            if (! line.isEmpty() && ! (shown[subject] == line))
                text.append (timeOfDay()).append (line.view()) += '\n';
            now[subject] = line.isEmpty() ? shown[subject] : line;
        }
        if (! wanted.empty())
            shown = std::move (now);
        return text;
    }

    void write()
    {
        std::unique_lock hold (lock);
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

    std::mutex lock;
    std::condition_variable changed;
    std::string waiting;
    StatusLines wanted;
    Texts shown{ { "JACK", "The JACK server is there." } }; // Nobody needs to hear that at the start.
    bool isEnding = false, hasEnded = false;
};

Terminal::Terminal (HubStatus& statusToShow) :
    BThread ("Status"),
    status (statusToShow),
    output (Output::start())
{
    addGlobal (this);
    start();
}

Terminal::~Terminal()
{
    stop();
    removeGlobal (this);
    for (const auto& answer : answers)
        answer.start->end (0);
    output->finish();
}

void Terminal::say (const BString& line)
{
    output->add (line);
}

// --- The log ------------------------------------------------------------------------------------------

void Terminal::onMessage (int level, const BString& text)
{
    const bool isError = level <= 1 || Tarv::CommandMistake::isBeingReported();
    const bool isVerbose = Tr::KsMasterBase::isVerbose() && level <= Tarv::BLogger::instance()->levelLimit;
    bool isNew = false;
    if (isError)
    {
        ++errorCount;
        const std::lock_guard hold (errorLock);
        if (errors.size() > 1000)
            errors.clear();
        isNew = errors.insert (text).second;
        if (collector == std::this_thread::get_id())
        {
            collected.push_back (text);
            isNew = false; // It is told where the words were typed.
        }
    }
    if (isNew || isVerbose)
        output->add (text);
}

// --- Looks --------------------------------------------------------------------------------------------

Terminal::Texts Terminal::toTexts (const StatusLines& lines)
{
    Texts texts;
    for (const auto& [subject, text] : lines)
        texts[subject] = text;
    return texts;
}

void Terminal::run()
{
    while (! isStopRequested())
    {
        look();
        const std::lock_guard hold (lock);
        pause = answers.empty() ? 250 : 100;
    }
}

void Terminal::look()
{
    waitForWake (pause);
    if (isStopRequested())
        return;
    const auto facts = status.getFacts();
    auto lines = makeStatusLines (facts);
    const auto now = toTexts (lines);
    for (auto& [subject, text] : lines)
        if (const auto before = lastLook.find (subject);
            before == lastLook.end() || ! (before->second == text))
            text.clear(); // It may be another one at the next look.
    lastLook = now;
    output->show (lines);

    const auto time = Tarv::longMillisecondsSinceStart();
    const std::lock_guard hold (lock);
    for (auto& answer : answers)
    {
        for (const auto& [subject, text] : lines)
            if (auto& said = answer.said[subject]; ! text.isEmpty() && ! (said == text))
            {
                answer.start->say (text.view());
                answer.isEmpty = false;
                said = text;
            }
        const bool isOver =
            (++answer.looks > 2 && ! isAnythingOnItsWay (facts)) || time - answer.begin > 5000;
        if (! isOver)
            continue;
        if (answer.isEmpty)
            answer.start->say ("Done.");
        answer.start->end (0);
        answer.start = nullptr;
    }
    std::erase_if (answers, [] (const Answer& answer) { return answer.start == nullptr; });
}

// --- Answers ------------------------------------------------------------------------------------------

void Terminal::answer (const std::shared_ptr<platform::SecondStart>& start,
                       const std::function<bool()>& execute)
{
    auto before = toTexts (makeStatusLines (status.getFacts()));
    {
        const std::lock_guard hold (errorLock);
        collector = std::this_thread::get_id();
    }
    isListWanted = false;
    const bool goesOn = execute();

    std::vector<BString> mistakes;
    {
        const std::lock_guard hold (errorLock);
        collector = {};
        mistakes.swap (collected);
    }
    for (const auto& text : mistakes)
    {
        std::string line;
        Tarv::appendPlain (line, text.view());
        start->say (line);
    }
    if (isListWanted)
        for (const auto& [subject, text] : makeFullList (status.getFacts (true)))
            if (! text.isEmpty())
                start->say (text.view());
    if (! goesOn && mistakes.empty())
        start->say ("Done.");
    if (isListWanted || ! mistakes.empty() || ! goesOn)
    {
        start->end (mistakes.empty() ? 0 : 1);
        return;
    }
    {
        const std::lock_guard hold (lock);
        answers.push_back ({ start, std::move (before), Tarv::longMillisecondsSinceStart() });
    }
    wake();
}
