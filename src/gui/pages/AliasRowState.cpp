#include "gui/pages/AliasRowState.h"

#include "midi/ports/TypeCodes.h"

using Tr::MIDIAlias;
using Tr::MidiManager;

static const char* iconOf (const PortFacts& facts)
{
    if (! facts.isPort())
        return "icon_midialias_light.svg";
    switch (facts.familyCode)
    {
        case Tr::TypeCode::M2NC:
        case Tr::TypeCode::M2NH:
        case Tr::TypeCode::RMDC:
        case Tr::TypeCode::RMDH:
        case Tr::TypeCode::AHNM:
        case Tr::TypeCode::NCTQ:
            return "icon_networkmidi_light.svg";
        case Tr::TypeCode::ZMID:
            return "icon_virtualport_light.svg";
        case Tr::TypeCode::IntM:
            return "icon_intmidiport_light.svg";
        default:
            return "icon_midiport_light.svg";
    }
}

static const char* wordFor (MidiManager::AliasPortState state)
{
    switch (state)
    {
        case MidiManager::unassigned:
        case MidiManager::unassignedRequested:
            return "unassigned";
        case MidiManager::missing:
            return "unplugged";
        case MidiManager::missingRequested:
            return "pending (unplugged)";
        case MidiManager::closedRequested:
            return "pending (exists)";
        case MidiManager::opening:
            return "pending (open)";
        case MidiManager::openRequested:
        case MidiManager::openUnused:
            return "open";
        case MidiManager::noAlias:
        case MidiManager::closedUnused:
            break;
    }
    return "";
}

AliasRowState::AliasRowState (const PortFacts& facts) :
    name (facts.isValid() ? facts.name : "(none)"),
    state (wordFor (facts.state)),
    icon (iconOf (facts)),
    isAlias (! facts.isPort()),
    isClickable (isAlias && ! (facts.hasFlag (MIDIAlias::automatic) && ! facts.device.isEmpty())),
    background (! facts.isValid()  ? invalid
                : facts.isMissed() ? alarming
                                   : normal),
    isUnassigned (facts.device.isEmpty() && facts.isMissed())
{
    // Not dimmed on red, because the text would be unreadable.
    isDimmed = ! isUnassigned && ! facts.isPresent && background != alarming;
    if (isAlias && facts.isValid())
        device = ! facts.device.isEmpty()                        ? facts.device
                 : facts.hasFlag (MIDIAlias::noPersistentDevice) ? "(none - don't ask again)"
                                                                 : "(none)";
}

bool AliasRowState::isListed (const PortFacts& facts, bool all)
{
    const bool isOpen = facts.state == MidiManager::openRequested || facts.state == MidiManager::openUnused;
    const bool isUsed = facts.activeRequesters > 0 || (facts.isPort() && isOpen);
    return facts.isValid() && ! facts.hasFlag (MIDIAlias::internal) && (isUsed || (all && facts.isPort()));
}
