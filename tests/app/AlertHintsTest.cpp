#include "app/AlertHints.h"

#include "foundation/BString.h"
#include "foundation/ErrorMessageCallback.h"
#include "support/EventQueue.h"

#include <gtest/gtest.h>

namespace
{

struct Log : Tarv::ErrorMessageCallback
{
    Log() { addGlobal (this); }

    ~Log() override { removeGlobal (this); }

    void onMessage (int, const Tarv::BString& text) override { lines.add (text.c_str()); }

    support::EventQueue lines;
};

} // namespace

TEST (AlertHints, followTheQuestions)
{
    const AlertHints hints;
    Log log;
    Tarv::Alert alert ("NetMIDIConfirm"), other;
    for (const auto* text : { "May A come in?", "May B come in?" })
    {
        alert.text = text;
        other.text = text;
        Tarv::Alerts::getInstance()->post (alert);
        Tarv::Alerts::getInstance()->post (other);
        EXPECT_NE (log.lines.next().find (text), std::string::npos);
        EXPECT_EQ (log.lines.next(),
                   "To allow it, start the program once more with: -netConnectOrAccept NAME");
        EXPECT_NE (log.lines.next().find (text), std::string::npos);
    }
}
