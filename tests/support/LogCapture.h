#pragma once

#include "foundation/BString.h"
#include "foundation/ErrorMessageCallback.h"
#include "platform/lock.h"

#include <string>
#include <utility>
#include <vector>

// Collects all log messages while it lives, each as its level, a space and the text: "1 No port".
class LogCapture : public Tarv::ErrorMessageCallback
{
public:
    LogCapture() { addGlobal (this); }

    ~LogCapture() override { removeGlobal (this); }

    void onMessage (int level, const Tarv::BString& text) override
    {
        const Lock hold (lock);
        messages.push_back (std::to_string (level) + " " + text.c_str());
    }

    // Returns the messages since the last call.
    std::vector<std::string> take()
    {
        const Lock hold (lock);
        return std::exchange (messages, {});
    }

private:
    Mutex lock;
    std::vector<std::string> messages;
};
