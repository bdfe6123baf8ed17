#pragma once

#include "app/HubStatus.h"
#include "foundation/BThread.h"
#include "foundation/ErrorMessageCallback.h"
#include "platform/second_start.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <thread>
#include <vector>

// Shows in the terminal how the hub stands, and answers words that were typed in another one. It looks four
// times a second, and writes what has changed and stood for two looks: so nobody reports events, no question
// outlives its answer, and a terminal that was frozen misses nothing that still counts.
//
// Errors of the log appear too, and with -verbose all of it.
class Terminal : private Tarv::BThread, private Tarv::ErrorMessageCallback
{
public:
    explicit Terminal (HubStatus& statusToShow);

    // Waits for the last lines, but not for a frozen terminal.
    ~Terminal() override;

    void say (const Tarv::BString& line);

    // On the main thread: has the words carried out, and answers with the mistakes and with what they have
    // changed. Returns then; the answer follows for up to 5 seconds. The function returns false when the hub
    // ends now.
    void answer (const std::shared_ptr<platform::SecondStart>& start, const std::function<bool()>& execute);

    // Of the words that are being carried out: it gets everything there is to say.
    void list() { isListWanted = true; }

    // Whether a mistake was reported so far.
    bool hasErrors() const { return errorCount > 0; }

private:
    class Output;
    using Texts = std::map<Tarv::BString, Tarv::BString>; // by subject

    struct Answer
    {
        std::shared_ptr<platform::SecondStart> start;
        Texts said; // when it began, and since
        int64_t begin;
        int looks = 0;
        bool isEmpty = true;
    };

    void run() override;
    void look();
    static Texts toTexts (const StatusLines& lines);
    void onMessage (int level, const Tarv::BString& text) override;

    HubStatus& status;
    const std::shared_ptr<Output> output; // shared with the thread that writes, which may hang

    std::mutex lock; // Guards the answers.
    std::vector<Answer> answers;
    Texts lastLook; // of the thread

    int pause = 0; // until the next look

    std::mutex errorLock;           // Guards the next three.
    std::set<Tarv::BString> errors; // that were shown
    std::thread::id collector;      // carries out words; its errors go to whoever typed them
    std::vector<Tarv::BString> collected;

    std::atomic<int> errorCount{ 0 };
    bool isListWanted = false; // on the main thread
};
