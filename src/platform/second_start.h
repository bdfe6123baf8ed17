#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

// One program runs for each user and home folder. A later start hands its command line to it.
namespace platform
{

// --- In the later start -------------------------------------------------------------------------------

struct HandOver
{
    enum Result
    {
        nobody,  // No program runs, or it ended without looking at the words.
        taken,   // A running program has carried them out.
        noAnswer // A program runs, but nothing came back for 10 seconds.
    };

    Result result;
    int code = 0; // With `taken`: what this start is to end with.
};

// Hands on every line that the running program answers. One that is ending takes no words: this waits for its
// end.
HandOver handOverCommandLine (const std::vector<std::string>& words,
                              const std::function<void (std::string_view line)>& print = {});

// --- In the running program ---------------------------------------------------------------------------

// A later start that waits for its answer. Any thread may use it, one at a time. Dropped without an end, it
// runs by itself.
class SecondStart
{
public:
    SecondStart (int connection, std::string folderOfWords, std::vector<std::string> givenWords);
    ~SecondStart();

    SecondStart (const SecondStart&) = delete;
    SecondStart& operator= (const SecondStart&) = delete;

    const std::string folder; // in which the words were typed
    const std::vector<std::string> words;

    // False when it has given up. Its words are not to be carried out then.
    bool isWaiting() const;

    // Never waits. What its terminal does not take for 10 seconds is lost.
    void say (std::string_view line);
    void end (int code);

private:
    void send();

    int socket;
    std::string unsent;
};

// From now on the function gets every later start, on a thread of the layer. It returns false when these
// words end the program, and gets no others then. Null ends it too, and waits for a running call. Later
// starts wait until this process has ended, and then run by themselves. False when another program watches
// already. One thread calls it.
bool watchSecondStarts (std::function<bool (std::shared_ptr<SecondStart>)> function);

} // namespace platform
