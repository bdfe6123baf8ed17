#pragma once

#include "foundation/BString.h"

#include <compare>
#include <memory>

namespace Tr
{

// Stands for one peer, whatever protocols he speaks and wherever he is. `Peers` makes the keys. A value; the
// default one stands for nobody.
class PeerKey
{
public:
    PeerKey() = default;

    // The name under which users, ports and settings know him here: his own, with a number when another peer
    // or this computer has it: "raspberrypi 2". It never changes.
    const Tarv::BString& text() const;

    explicit operator bool() const { return peer != nullptr; }

    // The order is for maps: it is another one at each start, so nothing that people see has it.
    auto operator<=> (const PeerKey&) const = default;

private:
    friend class Peers;
    struct Peer;

    explicit PeerKey (std::shared_ptr<Peer> known) : peer (std::move (known)) {}

    std::shared_ptr<Peer> peer;
};

} // namespace Tr
