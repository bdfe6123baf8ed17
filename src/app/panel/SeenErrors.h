#pragma once

#include "foundation/ErrorMessageCallback.h"

#include <atomic>

// Notes whether the program has reported an error. Thread-safe.
class SeenErrors : private Tarv::ErrorMessageCallback
{
public:
    SeenErrors() = default;

    ~SeenErrors() override { removeGlobal (this); }

    // Errors before this call don't count.
    void start() { addGlobal (this); }

    bool isAny() const { return isSeen; }

private:
    void onMessage (int level, const Tarv::BString&) override
    {
        if (level == 1)
            isSeen = true;
    }

    std::atomic<bool> isSeen{ false };
};
