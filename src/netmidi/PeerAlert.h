#pragma once

#include "foundation/Alerts.h"

#include <optional>

namespace Tr
{

// Asks the user about a peer, who goes by the id of his row in the device list. The page behind that row
// doesn't show the alert: it has the same buttons.
class PeerAlert : public Tarv::Alert
{
public:
    PeerAlert (const Tarv::BString& alertId, const Tarv::BString& idOfPeer);

    // Its buttons stand in the order of these calls. `offerPage` leads to the page.
    void offerAccept();
    void offerReject (const char* label = "Reject");
    void offerPage (const char* label = "Check");

    struct Answer
    {
        bool isAccepted;
        Tarv::BString peerId;
    };

    // Nothing for the actions of other buttons.
    static std::optional<Answer> readAnswer (const Tarv::BString& action);

    // By which the main window knows the page.
    static Tarv::BString pageOf (const Tarv::BString& idOfPeer) { return "500." + idOfPeer; }

private:
    const Tarv::BString peerId;
};

} // namespace Tr
