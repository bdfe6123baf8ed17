#pragma once

#include "foundation/AutoDelete.h"
#include "foundation/BString.h"
#include "foundation/BStringList.h"
#include "foundation/BTimer.h"
#include "foundation/ListenerList.h"
#include "platform/lock.h"

#include <array>
#include <map>
#include <optional>
#include <set>
#include <vector>

namespace Tarv
{

// A short message to the user, with up to three buttons.
struct Alert
{
    enum DismissKind
    {
        None,
        Dismiss,  // Comes back when it is posted again.
        Session,  // Not shown again while the program runs.
        Permanent // Never shown again.
    };

    struct Button
    {
        BString action; // What listeners hear when the button is pressed.
        BString label;  // Empty: there is no such button.
        int dismissKind = None;

        bool operator== (const Button&) const = default;
    };

    // Without an id the alert gets one of its own; nobody can dismiss it for longer than `Dismiss` then.
    explicit Alert (const BString& alertId = {});

    // Into the first free place; a fourth button replaces the third. Returns this alert.
    Alert& addButton (const BString& action, const BString& label, int dismissKindOfButton);

    // True when every field is equal.
    bool equals (const Alert& other) const;

    BString id;
    BString title;
    BString text;
    std::array<Button, 3> buttons;
    BStringList excludedViews; // Names of the views that don't show it.
    int info = 0;              // Not 0: an information rather than a warning.
    int dismissKind = Dismiss; // For the close control; after a dismissal, how it was dismissed.
    bool hidden = false;       // Shown in no view.
};

// The alerts that are shown now. Any thread may raise, change and withdraw them; it never waits for a
// listener. Changes are told 50 ms after the last one, all together.
class Alerts : public AutoDelete, private BTimer::Listener
{
public:
    // Called on the thread of the default timers, the newest listener first. An alert comes as it is at that
    // time, not as it was when it changed.
    class Listener
    {
    public:
        virtual ~Listener();

        virtual void onAlertsUpdated() {} // Once, after all of the calls below.

        virtual void onAlertNew (const Alert&) {}

        virtual void onAlertChanged (const Alert&) {}

        virtual void onAlertRemoved (const Alert&) {}

        virtual void onAlertDismissed (const Alert&) {}

        virtual void onAlertAction (const BString& /*id*/, const BString& /*action*/) {}
    };

    static Alerts* getInstance();
    static Alerts* getExisting();

    Alerts();
    ~Alerts() override;

    void addListener (Listener* listener);
    void removeListener (Listener* listener);

    // Adds the alert, or replaces the one with the same id. Nothing happens when it was dismissed.
    void post (const Alert& alert);
    void remove (const BString& id);
    void dismiss (const BString& id, int kind);
    bool isDismissed (const Alert& alert) const;

    // The user pressed a button: listeners hear its action, and the alert goes if the button says so. The
    // actions "alert-dismiss", "alert-dismiss-session" and "alert-dismiss-permanently" dismiss any alert.
    void buttonPressed (const BString& id, const BString& action);

    // Copies, in the order in which the alerts were first posted.
    std::vector<Alert> getAlerts() const;
    std::optional<Alert> find (const BString& id) const;

private:
    enum class EventKind
    {
        added,
        changed,
        removed,
        dismissed,
        buttonPressed
    };

    struct Event
    {
        EventKind kind;
        BString id;
        BString action;
        bool wasPressed = false; // The alert was there.
    };

    void onTimer (BTimer* timer) override;
    int kindOfAction (const BString& id, const BString& action) const;
    void dismissWith (const Event* press, const BString& id, int kind);
    std::optional<Alert> takeForDelivery (const BString& id);
    void deliver (const Event& event, const Alert& alert);

    std::vector<Alert>::iterator findCurrent (const BString& id) REQUIRES (lock);
    bool isDismissedId (const BString& id) const REQUIRES (lock);
    bool retire (const BString& id, int kind) REQUIRES (lock);

    mutable Mutex lock;
    std::vector<Alert> alerts GUARDED_BY (lock);
    std::map<BString, Alert> retired GUARDED_BY (lock); // Gone, kept for one event that was not told yet.
    std::set<BString> dismissedForSession GUARDED_BY (lock);
    std::vector<Event> events GUARDED_BY (lock); // Not told yet.

    ListenerList<Listener> listeners;
    BTimer timer;
};

} // namespace Tarv
