// ctest: timeout=600
#include "gui/toolkit/boxes/BoxesOnScreen.h"
#include "gui/toolkit/boxes/DialogBoxW.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"

#include <atomic>
#include <random>
#include <thread>

// Asks its questions on any thread. It gets the answers and is destroyed on the message thread.
namespace
{

struct Asker : DialogBoxW::Callback
{
    void onConfirmResult (bool, const DialogBoxW::ReturnInfo&) override { ++answers; }

    int questions = 0; // written before the asking thread ends
    int answers = 0;
};

constexpr int threadCount = 8;

void askAtRandom (unsigned seed, std::vector<std::unique_ptr<Asker>>& living)
{
    std::minstd_rand random (seed);
    const auto anyId = [&] { return juce::String ("box") + juce::String (static_cast<int> (random() % 5)); };
    for (int i = 0; i < 40; ++i)
    {
        auto asker = std::make_unique<Asker>();
        for (asker->questions = 0; asker->questions < 2; ++asker->questions)
            DialogBoxW::confirmWithCallback ("?", "", asker.get(), anyId());

        if (random() % 2 == 0)
            living.push_back (std::move (asker));
        else
            juce::MessageManager::callAsync ([gone = std::shared_ptr<Asker> (std::move (asker))] {});

        if (random() % 3 == 0)
            DialogBoxW::closeDialogs (anyId());
        if (random() % 5 == 0)
            DialogBoxW::askYesNoCancel (juce::String ("?"), nullptr, anyId());
    }
}

} // namespace

// This must be the last test, because it ends the message loop.
TEST (BoxOnScreen, outlivesEightThreadsAndTheMessageLoop)
{
    TarvLookAndFeel::ensureInstalled();
    std::vector<std::unique_ptr<Asker>> living[threadCount];
    std::vector<std::thread> threads;
    int running = threadCount;
    for (unsigned i = 0; i < threadCount; ++i)
        threads.emplace_back (
            [&, i]
            {
                askAtRandom (i + 1, living[i]);
                // Executed after everything that this thread has asked for.
                juce::MessageManager::callAsync ([&] { --running; });
            });

    // The user answers random boxes. The others are closed by their ids.
    std::minstd_rand random (99);
    auto& boxes = *juce::ModalComponentManager::getInstance();
    const auto pressUntilAllAreGone = [&]
    {
        return support::runUntil (
            [&]
            {
                if (const int count = boxes.getNumModalComponents(); count > 0)
                    boxes.getModalComponent (static_cast<int> (random() % static_cast<unsigned> (count)))
                        ->exitModalState (static_cast<int> (random() % 3));
                return running == 0 && juce::Desktop::getInstance().getNumComponents() == 0;
            },
            500); // There are hundreds of windows, and the computer may be busy.
    };
    ASSERT_TRUE (pressUntilAllAreGone());
    for (auto& thread : threads)
        thread.join();
    threads.clear();
    support::runMessages(); // The last question may still be on its way.
    ASSERT_TRUE (pressUntilAllAreGone());
    support::runMessages();

    EXPECT_EQ (juce::Desktop::getInstance().getNumComponents(), 0);
    for (const auto& ofThread : living)
        for (const auto& asker : ofThread)
            EXPECT_EQ (asker->answers, asker->questions);
    for (int i = 0; i < 5; ++i)
        EXPECT_FALSE (DialogBoxW::closeDialogs ("box" + juce::String (i)));

    // Now the program ends while threads wait for answers.
    std::atomic<bool> ended{ false };
    std::atomic<int> asked{ 0 };
    for (int i = 0; i < threadCount; ++i)
        threads.emplace_back (
            [&]
            {
                while (! ended)
                {
                    ++asked;
                    DialogBoxW::askYesNoCancel (juce::String ("?"));
                }
            });
    ASSERT_TRUE (
        support::runUntil ([&] { return asked == threadCount && boxes.getNumModalComponents() > 0; }));
    juce::MessageManager::getInstance()->stopDispatchLoop();
    juce::MessageManager::getInstance()->runDispatchLoop();
    ended = true;
    for (auto& thread : threads)
        thread.join();
}
