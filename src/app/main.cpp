#include "app/JUCEOEMApplication.h"
#include "app/MainThread.h"
#include "app/SecondStarts.h"
#include "app/TerminalProgram.h"
#include "engine/KsMaster.h"
#include "platform/display.h"

#include <algorithm>

// With a display the hub opens as a window, else it runs in its terminal. So does a script: words that end
// the program at once.
int main (int count, char** arguments)
{
    const Words words (arguments + 1, arguments + count);
    for (const auto& word : words)
        if (Tarv::BString (word).isOption ("help"))
            return TerminalProgram::printHelp();

    const bool hasWindows =
        std::none_of (words.begin(), words.end(), Tr::KsMaster::isQuitOption) && platform::hasDisplay();
    if (const auto code =
            becomeTheHub (words, hasWindows ? JUCEOEMApplication::answer : TerminalProgram::answer))
        return *code;

    MainThread::endOnSignals();
    return hasWindows ? JUCEOEMApplication::run (count, arguments)
                      : TerminalProgram::run (words, arguments[0]);
}
