#pragma once

#include "netmidi/Peers.h"
#include "netmidi/ServiceName.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <vector>

namespace Tr
{

// What is known of one peer, and by which signs he is known again. Only Peers sees it.
struct PeerKey::Peer
{
    const Tarv::BString text;

    Tarv::BString name GUARDED_BY (Peers::lock);
    Tarv::BString id GUARDED_BY (Peers::lock);
    bool isMereName GUARDED_BY (Peers::lock) = false;   // Nobody has come with it yet.
    bool wasConnected GUARDED_BY (Peers::lock) = false; // or a name that people or settings know
    Tarv::BNetAddress lastConnection GUARDED_BY (Peers::lock);
    Peers::Places places GUARDED_BY (Peers::lock); // where he was seen last
    std::vector<std::weak_ptr<const Peers::Places>> sightings GUARDED_BY (Peers::lock);

    bool isHere() const REQUIRES (Peers::lock)
    {
        return std::any_of (sightings.begin(), sightings.end(),
                            [] (const auto& sighting) { return ! sighting.expired(); });
    }

    static bool isOneHost (const Tarv::BNetAddress& a, const Tarv::BNetAddress& b)
    {
        return (a.hasAddress() && a.sameHost (b)) || (! a.name.isEmpty() && a.name.equals (b.name, true));
    }

    static bool isShared (const Peers::Places& own, const Peers::Places& others)
    {
        return std::any_of (own.begin(), own.end(),
                            [&] (const Tarv::BNetAddress& place)
                            {
                                return std::any_of (others.begin(), others.end(),
                                                    [&] (const Tarv::BNetAddress& other)
                                                    { return isOneHost (place, other); });
                            });
    }

    bool isAt (const Peers::Places& others) const REQUIRES (Peers::lock)
    {
        return std::any_of (sightings.begin(), sightings.end(),
                            [&] (const auto& sighting)
                            {
                                const auto now = sighting.lock();
                                return now != nullptr && isShared (*now, others);
                            });
    }

    bool isOrWasAt (const Peers::Places& others) const REQUIRES (Peers::lock)
    {
        return isAt (others) || isShared (places, others)
               || (lastConnection.hasAddress() && isShared ({ lastConnection }, others));
    }

    // For one who isn't at these places as far as is known: an IPv4 and an IPv6 address may belong to one
    // computer. Some sightings may not count.
    bool isElsewhere (const Peers::Places& others, const std::vector<Peers::Sighting>& except = {}) const
        REQUIRES (Peers::lock)
    {
        const auto hasKind = [] (const Peers::Places& list, bool isIPv4)
        {
            return std::any_of (list.begin(), list.end(),
                                [&] (const Tarv::BNetAddress& place)
                                { return place.hasAddress() && place.isIPv4() == isIPv4; });
        };
        return std::any_of (sightings.begin(), sightings.end(),
                            [&] (const auto& sighting)
                            {
                                const auto now = sighting.lock();
                                return now != nullptr
                                       && std::find (except.begin(), except.end(), now) == except.end()
                                       && ((hasKind (*now, true) && hasKind (others, true))
                                           || (hasKind (*now, false) && hasKind (others, false)));
                            });
    }

    struct Newcomer
    {
        const Tarv::BString &name, &id;
        const Peers::Places& places;
        const bool mayBeLetIn;

        // Else he is a name in the settings.
        const bool isSomewhere = std::any_of (
            places.begin(), places.end(), [] (const Tarv::BNetAddress& place) { return place.hasAddress(); });
    };

    // "studio:Synth" is a single port of the computer "studio", and says the computer's id.
    static Tarv::BString portOf (const Tarv::BString& name)
    {
        return name.indexOf (":") < 0 ? Tarv::BString() : name.substring (name.indexOf (":"));
    }

    // By which sign he is the newcomer: 0 for the surest one, `noSign` for none. Copied computers have one
    // id, and may have got each other's address.
    size_t findSign (const Newcomer& newcomer, bool isRemembered) const REQUIRES (Peers::lock)
    {
        const bool hasName = toServiceName (name).equals (toServiceName (newcomer.name), true);
        const bool hasText = text.equals (newcomer.name, true);
        const bool hasId = ! newcomer.id.isEmpty() && id == newcomer.id;
        const bool isThereNow = isAt (newcomer.places), isOrWasThere = isOrWasAt (newcomer.places);
        const bool isInSettings = ! newcomer.isSomewhere && hasText;
        const bool isFriend = isRemembered && hasId && (newcomer.isSomewhere || isInSettings)
                              && portOf (name) == portOf (newcomer.name);
        const bool comesWithoutId = newcomer.id.isEmpty();
        const bool mayBeThere =
            newcomer.isSomewhere && ! newcomer.mayBeLetIn && isHere() && ! isElsewhere (newcomer.places);
        const bool isAway = ! newcomer.isSomewhere || ! isHere();

        const bool signs[] = {
            isFriend && isInSettings,
            isFriend && hasName && isThereNow,
            isFriend && isThereNow,
            isFriend && hasName && isOrWasThere,
            isFriend && hasName,
            isFriend && isAway && hasText, // Others may have said his id under another name.
            isFriend && isOrWasThere,
            hasName && isOrWasThere && hasId,
            hasName && hasId,
            hasName && isOrWasThere && (comesWithoutId || id.isEmpty()),
            hasName && mayBeThere && comesWithoutId,
            hasName && (isMereName || (isAway && comesWithoutId)),
        };
        static_assert (std::size (signs) == noSign);
        return static_cast<size_t> (std::find (std::begin (signs), std::end (signs), true) - signs);
    }

    static constexpr size_t noSign = 12;
};

} // namespace Tr
