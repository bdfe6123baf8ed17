#include "midi2/MIDICIProfileList.h"

#include <algorithm>
#include <utility>

namespace Tr
{

std::strong_ordering MIDICIProfileId::operator<=> (const MIDICIProfileId& other) const
{
    const auto length = [] (const auto& id) { return id[0] == 0x7E ? 4 : 5; };
    return std::lexicographical_compare_three_way (bytes.begin(), bytes.begin() + length (bytes),
                                                   other.bytes.begin(),
                                                   other.bytes.begin() + length (other.bytes));
}

// --- One profile ----------------------------------------------------------------------------------------

MIDICIProfileState::~MIDICIProfileState()
{
    listeners.callNewestFirst ([this] (Listener& listener) { listener.stateDestroyed (*this); });
}

uint32_t MIDICIProfileState::maskOf (int channel)
{
    if (channel == wholePort)
        return 1u << 31;
    return channel >= 0 && channel < 16 ? 1u << channel : 0;
}

bool MIDICIProfileState::setPresent (int channel, bool on, bool notify)
{
    const auto mask = maskOf (channel);
    if (mask == 0 || isPresentOn (channel) == on)
        return false;
    present ^= mask;
    if (! on)
        enabled &= ~mask;
    listeners.callNewestFirst ([&] (Listener& listener)
                               { listener.presenceChanged (*this, channel, notify); });
    return true;
}

bool MIDICIProfileState::setEnabled (int channel, bool on, bool notify)
{
    const auto mask = maskOf (channel);
    if (mask == 0 || (! isPresentOn (channel) && ! isPresentOn (wholePort)))
        return false;
    if (isEnabledOn (channel) != on || ! isPresentOn (channel))
        listeners.callNewestFirst ([&] (Listener& listener)
                                   { listener.enabledChanging (*this, channel, on); });
    const bool isChanging = isEnabledOn (channel) != on;
    if (! isChanging && isPresentOn (channel))
        return false;

    setPresent (channel, true, notify);
    if (on && channel != wholePort && isEnabledOn (wholePort))
        setEnabled (wholePort, false, notify);
    enabled = on ? enabled | mask : enabled & ~mask;
    listeners.callNewestFirst ([&] (Listener& listener)
                               { listener.enabledChanged (*this, channel, notify); });
    return isChanging;
}

void MIDICIProfileState::setData (std::vector<uint8_t> next)
{
    data = std::move (next);
    listeners.callNewestFirst ([this] (Listener& listener) { listener.dataChanged (*this); });
}

// --- All of a device ------------------------------------------------------------------------------------

Tarv::ListenerList<MIDICIProfileList::Listener>& MIDICIProfileList::listenersOfAll()
{
    static auto& all = *new Tarv::ListenerList<Listener>;
    return all;
}

template <typename Call>
void MIDICIProfileList::tell (Call&& call)
{
    listeners.callNewestFirst (call);
    listenersOfAll().callNewestFirst (call);
}

MIDICIProfileState* MIDICIProfileList::find (const MIDICIProfileId& id) const
{
    const auto place = profiles.find (id);
    return place == profiles.end() ? nullptr : place->second.get();
}

MIDICIProfileState& MIDICIProfileList::setProfile (int channel, bool on, const MIDICIProfileId& id)
{
    if (auto* const known = find (id))
    {
        known->setPresent (channel, true, isOwn);
        known->setEnabled (channel, on, isOwn);
        return *known;
    }
    auto& added = *profiles.emplace (id, std::make_unique<MIDICIProfileState> (id)).first->second;
    added.setPresent (channel, true, false);
    added.setEnabled (channel, on, false);
    added.listeners.add (this);
    tell ([&] (Listener& listener) { listener.profileAdded (*this, added); });
    return added;
}

bool MIDICIProfileList::removeProfile (const MIDICIProfileId& id)
{
    const auto place = profiles.find (id);
    if (place == profiles.end())
        return false;
    const auto leaving = std::move (place->second);
    profiles.erase (place);
    tell ([&] (Listener& listener) { listener.profileRemoved (*this, *leaving); });
    return true;
}

void MIDICIProfileList::enabledChanging (MIDICIProfileState& state, int channel, bool& enable)
{
    tell ([&] (Listener& listener) { listener.profileEnabledChanging (*this, state, channel, enable); });
}

void MIDICIProfileList::enabledChanged (MIDICIProfileState& state, int channel, bool notify)
{
    tell ([&] (Listener& listener) { listener.profileEnabledChanged (*this, state, channel, notify); });
}

void MIDICIProfileList::presenceChanged (MIDICIProfileState& state, int channel, bool notify)
{
    tell ([&] (Listener& listener) { listener.profilePresenceChanged (*this, state, channel, notify); });
}

void MIDICIProfileList::dataChanged (MIDICIProfileState& state)
{
    tell ([&] (Listener& listener) { listener.profileDataChanged (*this, state); });
}

} // namespace Tr
