#pragma once

#include "app/StatusLines.h"
#include "foundation/ErrorMessageCallback.h"
#include "platform/lock.h"

#include <atomic>
#include <memory>
#include <set>

// The terminal that the hub was started in. It shows lines on how the hub stands, each when it has changed,
// and errors of the log, with -verbose all of it. A terminal that was frozen misses nothing that still
// counts.
class Terminal : private Tarv::ErrorMessageCallback
{
public:
    Terminal();

    // Waits for the last lines, but not for a frozen terminal.
    ~Terminal() override;

    void say (const Tarv::BString& line);

    // These count from now on; empty ones change nothing.
    void show (const StatusLines& lines);

    // Whether a mistake was reported so far.
    bool hasErrors() const { return errorCount > 0; }

private:
    class Output;

    void onMessage (int level, const Tarv::BString& text) override;

    const std::shared_ptr<Output> output; // shared with the thread that writes, which may hang
    Mutex lock;
    std::set<Tarv::BString> errors GUARDED_BY (lock); // that were shown
    std::atomic<int> errorCount{ 0 };
};
