#pragma once

#include "app/HubStatus.h"
#include "foundation/BThread.h"
#include "foundation/ErrorMessageCallback.h"
#include "platform/lock.h"
#include "platform/second_start.h"

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <vector>

// Answers words that were typed at a later start: with the mistakes in them, and with what they have changed.
//
// It looks how the hub stands, and takes what has stood for two looks: so nobody reports events, and no
// question outlives its answer.
class StartAnswers : private Tarv::BThread, private Tarv::ErrorMessageCallback
{
public:
    using Show = std::function<void (const StatusLines&)>;

    // `toShow` is called four times a second on the thread of this object, with a line for each subject.
    // Those that may be other ones at the next look are empty.
    explicit StartAnswers (HubStatus& statusToTell, Show toShow = {});

    // Ends the answers that are still under way.
    ~StartAnswers() override;

    // On the main thread: has the words carried out, and returns then; the answer follows for up to 5
    // seconds. The function returns false when the hub ends now.
    void answer (const std::shared_ptr<platform::SecondStart>& start, const std::function<bool()>& execute);

    // Of the words that are being carried out: it gets everything there is to say.
    void list() { isListWanted = true; }

    // Whether this thread carries out words: their mistakes are told to whoever typed them.
    static bool isCollecting();

private:
    using Known = std::map<Tarv::BString, StatusLine>; // by subject

    struct Answer
    {
        std::shared_ptr<platform::SecondStart> start;
        Known said; // when it began, and since
        int64_t begin;
        int looks = 0;
        bool isEmpty = true;
    };

    void run() override;
    void look();
    bool goOn (Answer& answer, const StatusLines& lines, bool isAnythingOpen);
    static Known bySubject (const StatusLines& lines);
    void onMessage (int level, const Tarv::BString& text) override;

    HubStatus& status;
    const Show show;
    Mutex lock;
    std::vector<Answer> answers GUARDED_BY (lock);
    Known lastLook; // of the thread

    std::vector<Tarv::BString> mistakes; // on the main thread, as the next one
    bool isListWanted = false;
};
