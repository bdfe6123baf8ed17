#include "gui/network/ProtocolChoice.h"

#include "foundation/ApplicationSettings.h"

#include <algorithm>

using Tarv::BString;

// What is connected is always seen, and then nothing else; else the preferred protocol, if the peer speaks
// it. Mixers keep their rows: what they offer there is another thing.
static bool isArbitrated (const ProtocolRow& row)
{
    return row.peer && row.protocol != "tcpmidi";
}

std::vector<bool> findCoveredRows (const std::vector<ProtocolRow>& rows, const ProtocolPreference& preference)
{
    std::vector<bool> covered;
    for (const auto& row : rows)
    {
        const auto hasTwin = [&] (auto&& condition)
        {
            return std::any_of (rows.begin(), rows.end(),
                                [&] (const ProtocolRow& other) {
                                    return isArbitrated (other) && other.peer == row.peer
                                           && condition (other);
                                });
        };
        const auto isOther = [&] (const ProtocolRow& other) { return &other != &row; };
        if (! isArbitrated (row) || ! hasTwin (isOther))
        {
            covered.push_back (false);
            continue;
        }
        const auto wanted = preference (row.peer);
        const bool isAnyActive = hasTwin ([] (const ProtocolRow& other) { return ! other.isIdle; });
        const bool isAnyWanted =
            hasTwin ([&] (const ProtocolRow& other) { return other.protocol == wanted; });
        covered.push_back (wanted != "all"
                           && (isAnyActive ? row.isIdle : isAnyWanted && row.protocol != wanted));
    }
    return covered;
}

BString getPreferredProtocol (const Tr::PeerKey& peer)
{
    auto* settings = Tarv::ApplicationSettings::getExisting();
    if (settings == nullptr)
        return "tarvnet";
    const auto own = settings->getString ("NetMIDI.PreferredProtocols", peer.text());
    return own.isEmpty() ? settings->getString ("MIDI.network", "PreferredProtocol", "tarvnet") : own;
}
