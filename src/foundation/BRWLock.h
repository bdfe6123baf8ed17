#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>

namespace Tarv
{

// Many readers or one writer. Readers inside admit further readers, also while a writer waits. The writer
// may lock again, for reading too; a reader must not ask for the exclusive lock: it would wait for itself.
class BRWLock
{
public:
    void lockShared();
    void unlockShared();
    void lockExclusive();
    void unlockExclusive();

private:
    bool isOwner() const { return owner == std::this_thread::get_id(); }

    std::mutex lock;
    std::condition_variable released;
    int readers = 0;
    int recursion = 0;     // how often the writer has locked
    std::thread::id owner; // of no thread without a writer
};

} // namespace Tarv
