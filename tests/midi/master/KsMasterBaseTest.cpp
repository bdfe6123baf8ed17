#include "midi/master/KsMasterBase.h"

#include "support/LogCapture.h"

#include <gmock/gmock.h>
#include <memory>
#include <string>
#include <vector>

using namespace Tr;
using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

class TestMaster : public KsMasterBase
{
public:
    using KsMasterBase::setPhase;
    using KsMasterBase::setProjectFile;
    using KsMasterBase::setVerbose;

    void start()
    {
        callMasterListeners ([] (KsMasterListener& listener) { listener.beforeStartup(); });
    }
};

struct Listener : KsMasterListener
{
    Listener (std::vector<std::string>& allEvents, const char* ownName) : events (allEvents), name (ownName)
    {
        KsMasterBase::addMasterListener (this);
        KsMasterBase::addMasterListener (this);
    }

    void beforeStartup() override { events.push_back (name); }

    std::vector<std::string>& events;
    const std::string name;
};

TEST (KsMasterBase, CallsTheNewestListenerFirst)
{
    std::vector<std::string> events;
    Listener first (events, "first"); // before there is a master
    auto master = std::make_unique<TestMaster>();
    {
        Listener second (events, "second");
        master->start();
        EXPECT_THAT (events, ElementsAre ("second", "first"));
    }
    master->start();
    EXPECT_EQ (events.size(), 3u);

    // The listeners of a master are removed with it. None can be added before there is another master.
    master.reset();
    Listener late (events, "late");
    master = std::make_unique<TestMaster>();
    events.clear();
    master->start();
    EXPECT_THAT (events, IsEmpty());
    KsMasterBase::addMasterListener (&late);
    KsMasterBase::addMasterListener (nullptr);
    master->start();
    EXPECT_THAT (events, ElementsAre ("late"));
}

TEST (KsMasterBase, KnowsWhetherThereIsAProject)
{
    EXPECT_EQ (KsMasterBase::phase(), KsMasterBase::noMaster);
    EXPECT_FALSE (KsMasterBase::hasProject());
    TestMaster master;
    master.setPhase (KsMasterBase::projectRunning);
    EXPECT_TRUE (KsMasterBase::hasProject());
    master.setPhase (KsMasterBase::running);
    EXPECT_FALSE (KsMasterBase::hasProject());
    master.setProjectFile ("song.bmtp");
    EXPECT_TRUE (KsMasterBase::hasProject());
    master.setPhase (KsMasterBase::shutdown);
    EXPECT_FALSE (KsMasterBase::hasProject());
    EXPECT_EQ (KsMasterBase::getProjectFile(), "song.bmtp");
}

TEST (KsMasterBase, ReportsMessagesByTheirKind)
{
    TestMaster master;
    const auto report = []
    {
        LogCapture log;
        for (int kind = -1; kind <= 4; ++kind)
            KsMasterBase::reportMessage ("100%s", kind);
        return log.take();
    };
    EXPECT_THAT (report(), ElementsAre ("1 100%s", "0 100%s"));
    master.setVerbose (true);
    EXPECT_THAT (report(), ElementsAre ("4 100%s", "3 100%s", "1 100%s", "0 100%s"));
}

} // namespace
