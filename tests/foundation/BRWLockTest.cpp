#include "foundation/BRWLock.h"

#include <atomic>
#include <functional>
#include <gmock/gmock.h>
#include <thread>
#include <vector>

using namespace Tarv;

TEST (BRWLock, NeverLetsReadersAndWritersInTogether)
{
    BRWLock lock;
    std::atomic<int> readers{ 0 };
    int written = 0; // guarded by the lock alone
    std::atomic<int> faults{ 0 };

    std::vector<std::thread> threads;
    for (int i = 0; i < 6; ++i)
        threads.emplace_back (
            [&]
            {
                for (int n = 0; n < 2000; ++n)
                {
                    lock.lockShared();
                    ++readers;
                    faults += written % 2;
                    lock.lockShared(); // readers inside admit readers
                    lock.unlockShared();
                    --readers;
                    lock.unlockShared();
                    std::this_thread::yield();
                }
            });
    for (int i = 0; i < 2; ++i)
        threads.emplace_back (
            [&]
            {
                for (int n = 0; n < 2000; ++n)
                {
                    lock.lockExclusive();
                    ++written;
                    lock.lockExclusive();
                    lock.lockShared();
                    faults += readers;
                    lock.unlockShared();
                    lock.unlockExclusive();
                    ++written;
                    lock.unlockExclusive();
                }
            });
    for (auto& thread : threads)
        thread.join();
    EXPECT_EQ (faults, 0);
    EXPECT_EQ (written, 8000);
}
