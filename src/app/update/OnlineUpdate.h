#pragma once

#include "app/update/UpdateReply.h"
#include "foundation/Alerts.h"
#include "foundation/AutoDelete.h"
#include "foundation/ListenerList.h"

#include <ctime>
#include <functional>
#include <juce_events/juce_events.h>

// Asks the maker's update service whether there is a newer version: once a day if the user wants that, and
// whenever the user asks for it. It only reads texts and numbers, and never downloads or starts a program.
// Use it on the message thread only.
class OnlineUpdate : public Tarv::AutoDelete, private juce::Timer, private Tarv::Alerts::Listener
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;

        virtual void updateCheckStarted() {}

        // `changed`: the service's entry differs from the last one. `newVersion`: its version is newer than
        // this program.
        virtual void updateInfoReceived (bool /*changed*/, bool /*newVersion*/) {}

        virtual void updateCheckFailed (const Tarv::BString& /*errorText*/) {}

        virtual void updateCheckFinished() {} // called after updateInfoReceived or updateCheckFailed

        // Called when an alert tells the user about a new version.
        virtual void newVersionAvailable (const Tarv::BString& /*productName*/,
                                          const Tarv::BString& /*version*/, const Tarv::BString& /*message*/)
        {
        }

        virtual void autoCheckChanged() {}
    };

    static OnlineUpdate* getInstance();
    static OnlineUpdate* getExisting();

    OnlineUpdate();
    ~OnlineUpdate() override;

    Tarv::ListenerList<Listener> listeners;

    // --- Set by the program before the start ------------------------------------------------------------

    Tarv::BString serviceAddress; // empty: there are no checks
    int productId = 0;            // 0: there are no checks
    Tarv::BString currentVersion;
    int buildNumber = 0;

    // Tests replace these two. `fetch` must deliver its result by finishCheck().
    std::function<void (const Tarv::BString& url)> fetch;
    std::function<std::time_t()> clock;

    // --- Checks -----------------------------------------------------------------------------------------

    void start(); // call this again after other settings were read
    void stop();
    void checkNow(); // does nothing while a check is in progress

    // Ignores the result unless `url` is the address that was requested last.
    void finishCheck (const Tarv::BString& url, const Tarv::BString& reply, bool failed);

    bool isChecking() const { return ! pendingUrl.isEmpty(); }

    // --- What the user decided --------------------------------------------------------------------------

    static bool isAutoCheckEnabled();
    void setAutoCheck (bool on);
    void remindLater(); // pauses automatic checks for a week
    static std::time_t getRemindAgainTime();
    static void clearRemindAgainTime();

    // --- What is known ----------------------------------------------------------------------------------

    const UpdateInfo& getUpdateInfo() const { return updateInfo; }

    bool hasUpdateInfo() const { return ! updateInfo.version.isEmpty(); }

    bool isNewVersionAvailable() const;
    static Tarv::BString getLastCheckVersion(); // stored, so it is known from earlier runs, too

    const Tarv::BString& getErrorText() const { return errorText; }

    // While the page about updates is open, no alert is posted.
    int openPanelCount = 0;

    static constexpr const char* alertId = "OnlineUpdateAvailable";

    void timerCallback() override;

private:
    std::time_t now() const;
    void readReply (const Tarv::BString& text);
    void fail (const Tarv::BString& text);
    void notifyUserWithAlert();

    void onAlertDismissed (const Tarv::Alert& alert) override;
    void onAlertAction (const Tarv::BString& id, const Tarv::BString& action) override;

    bool started = false;
    int firstDelay = 3000; // in ms
    Tarv::BString pendingUrl, errorText;
    UpdateInfo updateInfo;
    std::time_t nextCheckTime = 0, nextAlertTime = 0;
};
