#include "foundation/ApplicationSettings.h"

#include "foundation/BStringList.h"
#include "platform/lock.h"
#include "support/LogCapture.h"
#include "support/TimerPause.h"

#include <chrono>
#include <functional>
#include <gmock/gmock.h>
#include <memory>
#include <thread>

using namespace Tarv;
using testing::ElementsAre;
using testing::IsEmpty;
using namespace std::chrono_literals;
using Section = ApplicationSettings::Section;

namespace
{
// Settings with a listener that counts its calls.
class Store : public ApplicationSettings, private ApplicationSettings::Listener
{
public:
    Store() { addListener (this); }

    ~Store() override { removeListener (this); }

    void waitForCall()
    {
        Lock hold (lock);
        called.wait_for (hold, 10s, [this] { return count > 0; });
    }

    // Returns the number of calls since the last time.
    int takeCount()
    {
        const Lock hold (lock);
        return std::exchange (count, 0);
    }

    void load (const std::string& text)
    {
        BStringList lines;
        lines.split (text);
        BIniFile file;
        file.parseLines (lines);
        loadFromIniFile (file);
    }

    std::string save()
    {
        BIniFile file;
        saveToIniFile (file);
        BStringList lines;
        file.toLines (lines);
        return lines.join().c_str();
    }

    std::function<void()> whenCalled;

private:
    void settingsChanged() override
    {
        if (whenCalled)
            whenCalled();
        const Lock hold (lock);
        ++count;
        called.notify_all();
    }

    Mutex lock;
    Condition called;
    int count = 0;
};

// Waits longer than an unwanted notification would take.
void waitForUnwantedCalls()
{
    std::this_thread::sleep_for (100ms);
}
} // namespace

TEST (ApplicationSettings, OnlyRealChangesAreTold)
{
    const auto setBool = [] (bool value) { return [=] (Section& section) { section.setBool ("k", value); }; };
    const auto setInt = [] (int value) { return [=] (Section& section) { section.setInt ("k", value); }; };
    const auto setString = [] (const char* value)
    { return [=] (Section& section) { section.setString ("k", value); }; };
    const auto remove = [] (Section& section) { section.remove ("k"); };

    struct
    {
        std::string loaded;
        std::function<void (Section&)> before;
        std::function<void (Section&)> change;
        bool isTold;
        std::string saved;
    } const cases[] = {
        { "k=1\n", {}, setBool (false), true, "k=0\n" },
        { "k=1\n", {}, setBool (true), false, "k=1\n" },
        { "k=yes\n", {}, setBool (true), true, "k=1\n" },
        { "k=0\n", {}, setBool (false), false, "k=0\n" },
        { "k=odd\n", {}, setBool (false), true, "k=0\n" },
        { "k=5\n", {}, setInt (0), true, "k=0\n" },
        { "k= 5 \n", {}, setInt (5), true, "k=5\n" },
        { "k=x\n", {}, setInt (0), true, "k=0\n" },
        { "k=x\n", {}, setString ("x"), false, "k=x\n" },
        { "k=x\n", {}, setString ("X"), true, "k=X\n" },
        { "", {}, setBool (false), true, "k=0\n" },
        { "", {}, setString (""), true, "k=\n" },
        { "", {}, remove, false, "" },
        { "k=x\n", {}, remove, true, "" },
        { "", setString ("0"), setInt (0), false, "k=0\n" },
        { "", setInt (1), setBool (true), false, "k=1\n" },
        { "", setString ("a b"), setString ("a\nb"), false, "k=a b\n" },
        { "", setInt (1), setInt (1), false, "k=1\n" },
        { "", setBool (true), setString (""), true, "k=\n" },
    };

    // All cases run at once, each with its own store.
    std::vector<std::unique_ptr<Store>> stores;
    for (const auto& entry : cases)
    {
        auto& store = *stores.emplace_back (std::make_unique<Store>());
        store.beginBatch();
        store.load ("[a]\nz=1\n" + entry.loaded);
        if (entry.before)
            entry.before (*store.getSection ("a"));
        store.endBatch();
    }
    for (const auto& store : stores)
        store->waitForCall();
    for (const auto& store : stores)
        EXPECT_EQ (store->takeCount(), 1);

    for (size_t i = 0; i < stores.size(); ++i)
        cases[i].change (*stores[i]->getSection ("a"));
    for (size_t i = 0; i < stores.size(); ++i)
        if (cases[i].isTold)
            stores[i]->waitForCall();
    waitForUnwantedCalls();
    for (size_t i = 0; i < stores.size(); ++i)
    {
        EXPECT_EQ (stores[i]->takeCount(), cases[i].isTold) << i;
        EXPECT_EQ (stores[i]->save(), "[a]\n" + cases[i].saved + "z=1\n\n") << i;
    }
}

TEST (ApplicationSettings, ManyChangesAreToldOnce)
{
    Store settings;
    {
        const TimerPause pause;
        for (const auto* key : { "a", "b", "c" })
            settings.getSection ("s")->setBool (key, true);
    }
    settings.waitForCall();
    waitForUnwantedCalls();
    EXPECT_EQ (settings.takeCount(), 1);

    settings.beginBatch();
    settings.beginBatch();
    settings.setInt ("s", "a", 5);
    settings.removeSection ("s");
    settings.endBatch();
    waitForUnwantedCalls();
    EXPECT_EQ (settings.takeCount(), 0);
    settings.endBatch();
    settings.waitForCall();
    waitForUnwantedCalls();
    EXPECT_EQ (settings.takeCount(), 1);

    settings.beginBatch();
    settings.removeSection ("unknown");
    settings.endBatch();
    waitForUnwantedCalls();
    EXPECT_EQ (settings.takeCount(), 0);
}

TEST (ApplicationSettings, BatchThatIsOpenDuringANotificationIsTold)
{
    Store settings;
    bool isFirst = true;
    settings.whenCalled = [&]
    {
        if (std::exchange (isFirst, false))
        {
            settings.beginBatch();
            settings.setInt ("a", "k", 2);
        }
    };
    settings.setInt ("a", "k", 1);
    settings.waitForCall();
    waitForUnwantedCalls();
    EXPECT_EQ (settings.takeCount(), 1);
    settings.endBatch();
    settings.waitForCall();
    waitForUnwantedCalls();
    EXPECT_EQ (settings.takeCount(), 1);
}

TEST (ApplicationSettings, ValuesAreTexts)
{
    Store settings;
    settings.load ("[a]\nnumber= 42 \nflag=yes\ntext=x");
    const auto* section = settings.getSection ("a");
    EXPECT_TRUE (section->getBool ("flag", false));
    EXPECT_EQ (section->getInt ("flag", 7), 7);
    EXPECT_STREQ (section->getString ("flag").c_str(), "yes");
    EXPECT_FALSE (section->getBool ("text", false));
    EXPECT_TRUE (section->getBool ("text", true));
    EXPECT_EQ (section->getInt ("number", 7), 42);
    EXPECT_STREQ (section->getString ("number", "default").c_str(), " 42 ");
    EXPECT_STREQ (section->getString ("missing", "default").c_str(), "default");
    EXPECT_TRUE (section->has ("number"));
    EXPECT_FALSE (section->has ("missing"));
    EXPECT_EQ (settings.save(), "[a]\nflag=yes\nnumber= 42 \ntext=x\n\n");
}

// The names of peers and files come back in the next run, whatever characters they contain.
TEST (ApplicationSettings, AnyTextIsAKeyOrTheNameOfASection)
{
    const std::pair<const char*, const char*> names[] = {
        { "plain", "plain" }, { " Andr\xC3\xA9 ", "Andr\xC3\xA9" },   { "a=\"b\" [c]\n\x7F", "a__b_ _c___" },
        { ";x", "_x" },       { "//server/share", "_/server/share" }, { "/x", "/x" },
    };
    Store settings;
    std::string expected;
    for (const auto& [name, stored] : names)
    {
        settings.getSection (name)->setString (name, "1");
        EXPECT_TRUE (settings.getSection (name)->has (name)) << name;
        EXPECT_TRUE (settings.getSection (stored)->has (stored)) << name;
    }
    Store next;
    next.load (settings.save());
    for (const auto& [name, stored] : names)
    {
        EXPECT_EQ (next.getString (name, name), "1") << name;
        EXPECT_TRUE (next.getSection (name)->remove (name)) << name;
    }
    EXPECT_EQ (next.save(), "");
    next.getSection ("")->setString ("", "1");
    EXPECT_EQ (next.save(), "");
}

TEST (ApplicationSettings, WhatIsRemovedStaysAway)
{
    Store settings;
    settings.load ("[a]\nk=1\nl=2\n[b]\nk=3\n[c]\nk=4");
    auto* const a = settings.getSection ("a");
    auto* const b = settings.getSection ("b");
    EXPECT_TRUE (a->remove ("k"));
    EXPECT_FALSE (a->remove ("k"));
    EXPECT_FALSE (a->remove ("never there"));
    EXPECT_EQ (a->getAll().size(), 1);

    settings.removeSection ("b");
    EXPECT_EQ (settings.findSection ("b"), nullptr);
    EXPECT_EQ (b->getInt ("k", 0), 0);
    EXPECT_EQ (settings.save(), "[a]\nl=2\n\n[c]\nk=4\n\n");
    EXPECT_EQ (settings.getSection ("b"), b);

    BIniSection next;
    next.setString ("m", "5");
    settings.getSection ("c")->replaceAll (next);
    EXPECT_EQ (settings.save(), "[a]\nl=2\n\n[c]\nm=5\n\n");

    settings.load ("[b]\nk=5");
    EXPECT_EQ (b->getInt ("k", 0), 5);
    EXPECT_EQ (settings.findSection ("a"), nullptr);
    a->setInt ("k", 6);
    EXPECT_EQ (settings.findSection ("a"), a);
}

TEST (ApplicationSettings, Lists)
{
    Store settings;
    LogCapture log;
    auto* section = settings.getSection ("s");
    BStringList list;
    list.list = { "a", "", "\"André\"\n" };
    section->setStringList ("k", list);
    EXPECT_STREQ (section->getString ("k").c_str(), R"(["a","","\"Andr\u00E9\"\n"])");
    BStringList read;
    EXPECT_TRUE (section->getStringList ("k", read));
    EXPECT_EQ (read.join(), list.join());

    section->setStringList ("k", {});
    EXPECT_FALSE (section->has ("k"));
    EXPECT_FALSE (section->getStringList ("k", read));
    EXPECT_TRUE (read.list.isEmpty());
    EXPECT_EQ (section->getJSON ("k").getType(), BVar::Null);
    EXPECT_THAT (log.take(), IsEmpty());

    section->setString ("k", "{\"a\":1}");
    EXPECT_FALSE (section->getStringList ("k", read));
    EXPECT_THAT (log.take(), ElementsAre ("1 Settings error [sectionId 's', value 'k']: not an array"));
    EXPECT_EQ (section->getJSON ("k").getMember ("a").getInt(), 1);

    section->setString ("k", "[1,2,%n");
    EXPECT_EQ (section->getJSON ("k").getCount(), 3);
    EXPECT_THAT (log.take(),
                 ElementsAre ("1 Settings error [sectionId 's', value 'k']: Syntax error: \"%n\""));
}

TEST (ApplicationSettings, ListenersReadWhileOthersWrite)
{
    Store settings;
    settings.whenCalled = [&]
    {
        for (const auto& [key, value] : settings.getSection ("a")->getAll())
            EXPECT_EQ (value, "same");
    };
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back (
            [&settings, thread]
            {
                const auto key = BString::fromInt (thread);
                auto* section = settings.getSection ("a");
                for (int i = 0; i < 300; ++i)
                {
                    section->setString (key, "same");
                    section->remove (key);
                    settings.removeSection ("b" + key);
                    settings.getSection ("b" + key)->setInt (key, i);
                }
                section->setString (key, "same");
            });
    threads.clear();
    settings.waitForCall();
    EXPECT_EQ (settings.getSection ("a")->getAll().size(), 4);
}

TEST (ApplicationSettings, EndsWhileANotificationIsDue)
{
    auto* settings = ApplicationSettings::getInstance();
    settings->setInt ("a", "k", 1);
    AutoDelete::deleteAll();
    EXPECT_EQ (ApplicationSettings::getExisting(), nullptr);
}
