#include "foundation/ErrorMessageCallback.h"

#include "support/LogCapture.h"
#include "support/Repeating.h"

#include <cerrno>
#include <gmock/gmock.h>
#include <thread>

using namespace Tarv;
using testing::ElementsAre;

TEST (ErrorMessageCallback, MessagesReachEveryReceiverWithTheirLevel)
{
    LogCapture first, second;
    ErrorMessageCallback::addGlobal (&first); // It is registered already, so this changes nothing.

    logError ("port %d", 7);
    logWarning ("a");
    logInfo ("b");
    logDebug ("c");
    debugPrintf (2, "no device %s", "x");
    debugPrintf (1, "for developers only");
    second.error ("only for the second");

    const auto all = { "1 port 7", "2 a", "3 b", "4 c", "1 no device x" };
    EXPECT_THAT (first.take(), testing::ElementsAreArray (all));
    const auto atSecond = second.take();
    ASSERT_EQ (atSecond.size(), all.size() + 1);
    EXPECT_EQ (atSecond.back(), "1 only for the second");
}

TEST (ErrorMessageCallback, TextFromOutsideIsNoPattern)
{
    LogCapture log;
    const BString outside = "100%n%s%s%s";
    logError (outside);
    logInfo ("%s", outside.c_str());
    debugPrintf (2, outside);
    log.warning (outside);
    EXPECT_THAT (log.take(),
                 ElementsAre ("1 100%n%s%s%s", "3 100%n%s%s%s", "1 100%n%s%s%s", "2 100%n%s%s%s"));
}

TEST (ErrorMessageCallback, ReceiversComeAndGoWhileOthersLog)
{
    const auto log = [] { logInfo ("%s", "still here"); };
    const support::Repeating others[] = { log, log, log, log };
    for (int i = 0; i < 20; ++i)
    {
        LogCapture visitor;
        while (visitor.take().empty())
            std::this_thread::yield();
    }
}

TEST (ErrorMessageCallback, SystemErrorText)
{
    EXPECT_STREQ (systemErrorText (0).c_str(), "unknown error");
    EXPECT_STREQ (systemErrorText (EACCES).c_str(), "Permission denied");
    EXPECT_GT (systemErrorText (99999).length(), 0);
}
