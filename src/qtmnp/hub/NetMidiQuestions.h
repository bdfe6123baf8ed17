#pragma once

#include "foundation/Alerts.h"
#include "foundation/BTimer.h"

#include <atomic>

namespace Tr
{

class NetMidiClients;
class NetMidiServer;

// The questions to the user: whether a client may connect, and which password a server requires. Shows them
// as alerts, and carries out the answers. Thread-safe.
class NetMidiQuestions : private Tarv::Alerts::Listener, private Tarv::BTimer::Listener
{
public:
    // Only stores the references, so the server may be created later.
    NetMidiQuestions (NetMidiServer&, const NetMidiClients&);

    void start(); // carries out the user's answers from now on

    // Call both before the server is destroyed. They wait until the last answer is carried out, and until the
    // alerts aren't being updated any more.
    void ignoreAnswers();
    void stop();

    // Updates the alerts in 200 ms. Call this when a question may have arisen or may be settled. Further
    // calls until then don't postpone the update, because strangers can cause them without end.
    void refreshSoon();

private:
    void onTimer (Tarv::BTimer*) override;
    void onAlertAction (const Tarv::BString& id, const Tarv::BString& action) override;

    NetMidiServer& server;
    const NetMidiClients& clients;
    std::atomic<bool> isDue{ false };
    Tarv::BTimer timer;
};

} // namespace Tr
