#pragma once

#include "app/update/UpdateReply.h"
#include "foundation/Alerts.h"
#include "foundation/AutoDelete.h"
#include "foundation/ListenerList.h"

#include <ctime>
#include <functional>
#include <juce_events/juce_events.h>

// Asks the maker's update service whether there is a newer version: once a day while the user wants that, and
// when he asks. It reads texts and numbers, and opens, stores and starts nothing. Message thread only.
class OnlineUpdate : public Tarv::AutoDelete, private juce::Timer, private Tarv::Alerts::Listener
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;

        virtual void updateCheckStarted() {}

        // The entry is another one than before; its version is newer than this program.
        virtual void updateInfoReceived (bool /*changed*/, bool /*newVersion*/) {}

        virtual void updateCheckFailed (const Tarv::BString& /*errorText*/) {}

        virtual void updateCheckFinished() {} // after either of the two

        // The user is told by an alert.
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

    Tarv::BString serviceAddress; // Without one nothing is ever asked.
    int productId = 0;            // the same
    Tarv::BString currentVersion;
    int buildNumber = 0;

    // Replaced by tests. The result comes back through finishCheck().
    std::function<void (const Tarv::BString& url)> fetch;
    std::function<std::time_t()> clock;

    // --- Checks -----------------------------------------------------------------------------------------

    void start(); // also after other settings were read
    void stop();
    void checkNow(); // Does nothing while a check runs.

    // A result of another address than the one asked for last is ignored.
    void finishCheck (const Tarv::BString& url, const Tarv::BString& reply, bool failed);

    bool isChecking() const { return ! pendingUrl.isEmpty(); }

    // --- What the user decided --------------------------------------------------------------------------

    static bool isAutoCheckEnabled();
    void setAutoCheck (bool on);
    void remindLater(); // in a week
    static std::time_t getRemindAgainTime();
    static void clearRemindAgainTime();

    // --- What is known ----------------------------------------------------------------------------------

    const UpdateInfo& getUpdateInfo() const { return updateInfo; }

    bool hasUpdateInfo() const { return ! updateInfo.version.isEmpty(); }

    bool isNewVersionAvailable() const;
    static Tarv::BString getLastCheckVersion(); // known from earlier runs too

    const Tarv::BString& getErrorText() const { return errorText; }

    // The user sees the page about updates, and needs no alert.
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
    int firstDelay = 3000; // milliseconds
    Tarv::BString pendingUrl, errorText;
    UpdateInfo updateInfo;
    std::time_t nextCheckTime = 0, nextAlertTime = 0;
};
