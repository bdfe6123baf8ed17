#include "foundation/AutoDelete.h"

#include "foundation/Singleton.h"
#include "support/LogCapture.h"

#include <gmock/gmock.h>
#include <thread>

using namespace Tarv;
using testing::ElementsAre;
using testing::IsEmpty;

namespace
{
std::vector<std::string> deleted;

// Adds its number to `deleted` when it is deleted.
template <int number>
struct Service : AutoDelete
{
    static constinit Singleton<Service> the;

    ~Service() override
    {
        the.deleted (this);
        deleted.push_back (std::to_string (number));
        if (atEnd != nullptr)
            atEnd();
    }

    void (*atEnd)() = nullptr;
};

template <int number>
constinit Singleton<Service<number>> Service<number>::the{ "Service" };

// Needs another singleton as long as it exists.
struct Dependent : Service<4>
{
    Dependent() { Service<3>::the.get(); }
};
} // namespace

TEST (AutoDelete, DeletesTheNewestFirstAndLeavesWhatIsMadeMeanwhile)
{
    EXPECT_EQ (Service<1>::the.getExisting(), nullptr);
    Service<1>::the.get();
    Service<2>::the.get()->atEnd = [] { Service<5>::the.get(); };
    AutoDelete::registerInstance (new Dependent);
    // It is registered already, so this changes nothing.
    AutoDelete::registerInstance (Service<1>::the.get());
    AutoDelete::deleteBeforeOthers (Service<1>::the.get());
    EXPECT_FALSE (AutoDelete::shutdownStarted());

    AutoDelete::deleteAll();
    EXPECT_THAT (deleted, ElementsAre ("1", "4", "3", "2"));
    EXPECT_TRUE (AutoDelete::shutdownStarted());

    deleted.clear();
    AutoDelete::deleteAll();
    EXPECT_THAT (deleted, IsEmpty());
    delete Service<5>::the.getExisting();
}

TEST (AutoDelete, SingletonAskedForAfterItsEndIsMadeAnewAndReported)
{
    LogCapture log;
    Service<6>::the.get();
    EXPECT_THAT (log.take(), IsEmpty());
    AutoDelete::deleteAll();
    EXPECT_EQ (Service<6>::the.getExisting(), nullptr);

    EXPECT_NE (Service<6>::the.get(), nullptr);
    EXPECT_THAT (log.take(), ElementsAre ("1 Cannot re-instantiate Service!"));
    AutoDelete::deleteAll();
}

TEST (AutoDelete, ManyThreadsGetTheSameSingleton)
{
    std::vector<Service<7>*> found (8);
    {
        std::vector<std::jthread> threads;
        for (auto& place : found)
            threads.emplace_back ([&place] { place = Service<7>::the.get(); });
    }
    EXPECT_THAT (found, testing::Each (Service<7>::the.get()));
    AutoDelete::deleteAll();
}
