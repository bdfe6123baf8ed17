#include "app/SecondStarts.h"

#include "app/MainThread.h"
#include "engine/KsMaster.h"

#include <algorithm>
#include <cstdio>

static void (*answerOnMainThread) (const SecondStartPointer&) = nullptr;

Tarv::BStringList toList (const Words& words)
{
    Tarv::BStringList list;
    for (const auto& word : words)
        list.list.add (word);
    return list;
}

// On a thread of its own. A start that follows one which ends the hub must not be lost with it.
static bool takeSecondStart (const SecondStartPointer& start)
{
    MainThread::run ([start] { answerOnMainThread (start); });
    return std::none_of (start->words.begin(), start->words.end(), Tr::KsMaster::isQuitOption);
}

// Two starts at the same moment find each other at the second attempt.
std::optional<int> becomeTheHub (const Words& words, void (*answer) (const SecondStartPointer&))
{
    answerOnMainThread = answer;
    for (int attempt = 0; attempt < 3; ++attempt)
    {
        const auto print = [] (std::string_view line)
        { std::printf ("%.*s\n", static_cast<int> (line.size()), line.data()); };
        const auto [result, code] = platform::handOverCommandLine (words, print);
        if (result == platform::HandOver::taken)
            return code;
        if (result == platform::HandOver::noAnswer)
        {
            std::puts ("Tarv Network is running but does not answer. It has not got these words.");
            return 1;
        }
        if (platform::watchSecondStarts (takeSecondStart))
            break;
    }
    return {};
}
