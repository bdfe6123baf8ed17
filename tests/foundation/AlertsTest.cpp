#include "foundation/Alerts.h"

#include "foundation/ApplicationSettings.h"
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

namespace
{
class Watcher : public Alerts::Listener
{
public:
    explicit Watcher (Alerts& watched) : alerts (watched) { alerts.addListener (this); }

    ~Watcher() override { alerts.removeListener (this); }

    void onAlertNew (const Alert& alert) override { note ("new", alert); }

    void onAlertChanged (const Alert& alert) override { note ("changed", alert); }

    void onAlertRemoved (const Alert& alert) override { note ("removed", alert); }

    void onAlertDismissed (const Alert& alert) override
    {
        note (("dismissed " + std::to_string (alert.dismissKind)).c_str(), alert);
    }

    void onAlertAction (const BString& id, const BString& action) override
    {
        calls += std::string ("action ") + id.c_str() + " " + action.c_str() + ", ";
    }

    void onAlertsUpdated() override
    {
        const Lock hold (lock);
        told = calls + "updated";
        calls.clear();
        updated.notify_all();
    }

    // Waits for the end of the next batch and returns all its calls.
    std::string takeBatch()
    {
        Lock hold (lock);
        updated.wait_for (hold, 10s, [this] { return ! told.empty(); });
        return std::exchange (told, {});
    }

    std::function<void()> whenCalled;

private:
    void note (const char* what, const Alert& alert)
    {
        calls += std::string (what) + " " + alert.text.c_str() + ", ";
        if (whenCalled)
            whenCalled();
    }

    Alerts& alerts;
    std::string calls; // Accessed only on the timer's thread.
    Mutex lock;
    Condition updated;
    std::string told;
};

Alert makeAlert (const char* id, const char* text)
{
    Alert alert (id);
    alert.text = text;
    return alert;
}
} // namespace

TEST (Alerts, WhatListenersHear)
{
    Alerts alerts;
    const auto post = [&] (const char* text)
    { alerts.post (makeAlert ("a", text).addButton ("go", "Go", 1).addButton ("stay", "Stay", 0)); };

    struct
    {
        const char* name;
        std::function<void()> before; // ends its own batch
        std::function<void()> calls;
        const char* heard;
    } const cases[] = {
        { "post and change", {}, [&] { post ("x"), post ("y"); }, "new y, changed y, updated" },
        { "post and remove", {}, [&] { post ("x"), alerts.remove ("a"); }, "new x, updated" },
        { "remove", [&] { post ("x"); }, [&] { alerts.remove ("a"); }, "removed x, updated" },
        { "remove and post again", [&] { post ("x"); }, [&] { alerts.remove ("a"), post ("y"); },
          "removed y, new y, updated" },
        { "dismiss", [&] { post ("x"); }, [&] { alerts.dismiss ("a", 1); }, "dismissed 1 x, updated" },
        { "general action", [&] { post ("x"); }, [&] { alerts.buttonPressed ("a", "alert-dismiss"); },
          "action a alert-dismiss, updated" },
        { "button that dismisses", [&] { post ("x"); }, [&] { alerts.buttonPressed ("a", "go"); },
          "action a go, updated" },
        { "button that does not", [&] { post ("x"); }, [&] { alerts.buttonPressed ("a", "stay"); },
          "action a stay, updated" },
        { "button of a new alert",
          {},
          [&] { post ("x"), alerts.buttonPressed ("a", "go"); },
          "new x, action a go, updated" },
        { "unknown id", {}, [&] { alerts.buttonPressed ("b", "go"); }, "updated" },
        { "equal alert and unknown ids", [&] { post ("x"); },
          [&]
          { post ("x"), alerts.remove ("b"), alerts.dismiss ("b", 1), alerts.dismiss ("a", 0), post ("z"); },
          "changed z, updated" },
    };

    for (const auto& [name, before, calls, heard] : cases)
    {
        Watcher watcher (alerts);
        if (before)
        {
            before();
            watcher.takeBatch();
        }
        {
            const TimerPause pause;
            calls();
        }
        EXPECT_EQ (watcher.takeBatch(), heard) << name;
        if (alerts.find ("a"))
        {
            alerts.remove ("a");
            watcher.takeBatch();
        }
    }
    EXPECT_THAT (alerts.getAlerts(), IsEmpty());
}

TEST (Alerts, DismissalsLastAsLongAsTheyShould)
{
    auto alerts = std::make_unique<Alerts>();
    const auto isShownAgain = [&] (const char* id, int kind)
    {
        const auto alert = makeAlert (id, "x");
        alerts->post (alert);
        alerts->dismiss (alert.id, kind);
        EXPECT_FALSE (alerts->find (alert.id));
        alerts->post (alert);
        EXPECT_EQ (alerts->isDismissed (alert), ! alerts->find (alert.id));
        return alerts->find (alert.id).has_value();
    };
    EXPECT_TRUE (isShownAgain ("once", Alert::Dismiss));
    EXPECT_FALSE (isShownAgain ("session", Alert::Session));
    EXPECT_FALSE (isShownAgain ("Für immer", Alert::Permanent));
    EXPECT_TRUE (isShownAgain ("", Alert::Permanent));
    alerts->dismiss ("unknown", Alert::Permanent);

    // What a restart brings back: permanent dismissals.
    BIniFile file;
    ApplicationSettings::getInstance()->saveToIniFile (file);
    alerts = std::make_unique<Alerts>();
    ApplicationSettings::getInstance()->loadFromIniFile (file);
    EXPECT_EQ (file.getSection ("DismissedAlerts").size(), 1);
    EXPECT_TRUE (alerts->isDismissed (Alert ("Für immer")));
    EXPECT_FALSE (alerts->isDismissed (Alert ("session")));
}

TEST (Alerts, EveryFieldCounts)
{
    const auto original = makeAlert ("a", "x").addButton ("1", "One", 1);
    const std::function<void (Alert&)> changes[] = {
        [] (Alert& alert) { alert.id = "b"; },
        [] (Alert& alert) { alert.title = "b"; },
        [] (Alert& alert) { alert.text = "b"; },
        [] (Alert& alert) { alert.info = 1; },
        [] (Alert& alert) { alert.dismissKind = 2; },
        [] (Alert& alert) { alert.hidden = true; },
        [] (Alert& alert) { alert.buttons[0].dismissKind = 2; },
        [] (Alert& alert) { alert.addButton ("2", "Two", 0); },
        [] (Alert& alert) { alert.excludedViews.list.add ("main"); },
    };
    EXPECT_TRUE (original.equals (Alert (original)));
    for (const auto& change : changes)
    {
        auto changed = original;
        change (changed);
        EXPECT_FALSE (original.equals (changed)) << &change - changes;
    }

    auto full = original;
    full.addButton ("2", "Two", 0).addButton ("3", "Three", 0).addButton ("4", "Four", 0);
    EXPECT_STREQ (full.buttons[1].label.c_str(), "Two");
    EXPECT_STREQ (full.buttons[2].label.c_str(), "Four");
}

TEST (Alerts, AreLogged)
{
    LogCapture log;
    Alerts alerts;
    Watcher watcher (alerts);
    auto alert = makeAlert ("a", "100%n\nDo this.");
    alert.hidden = true;
    alerts.post (alert);
    watcher.takeBatch();
    alerts.remove ("a");
    watcher.takeBatch();
    EXPECT_THAT (log.take(),
                 ElementsAre ("3 New Alert [hidden]: 100%n\nDo this.", "3 Removed Alert [hidden]: 100%n"));
}

TEST (Alerts, ChangeWhileTheyAreTold)
{
    auto* alerts = Alerts::getInstance();
    {
        Watcher watcher (*alerts);
        watcher.whenCalled = [&] { alerts->remove ("a"); };
        std::vector<std::jthread> threads;
        for (const auto* id : { "a", "a", "b" })
            threads.emplace_back (
                [=]
                {
                    for (int i = 0; i < 2000; ++i)
                    {
                        alerts->post (makeAlert (id, std::to_string (i).c_str()));
                        alerts->buttonPressed (id, "alert-dismiss");
                    }
                });
        threads.clear();
        watcher.takeBatch();
    }
    alerts->post (makeAlert ("due at the end", ""));
    AutoDelete::deleteAll();
    EXPECT_EQ (Alerts::getExisting(), nullptr);
}
