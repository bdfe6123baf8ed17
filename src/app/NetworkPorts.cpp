#include "app/NetworkPorts.h"

#include "app/OwnEndpoints.h"
#include "foundation/ApplicationSettings.h"
#include "foundation/CompareText.h"
#include "midi/ports/TypeCodes.h"
#include "midi/routing/TypedPortNames.h"
#include "netmidi/mixer/AHMIDIFactory.h"
#include "netmidi/ports/PeerPort.h"
#include "netmidi/ports/PeerPortKeeper.h"
#include "qtmnp/directmidi/DirectMIDISubPortConsumer.h"
#include "qtmnp/directmidi/DirectMIDISubPortProvider.h"

using Tarv::BString;

void setUpNetworkPorts()
{
    Tr::PeerPort::naming = decoratePortName;
    Tr::findDeviceByName = Tr::PeerPortKeeper::findDeviceByName;

    auto* remotePorts = Tr::DirectMIDISubPortConsumer::instance();
    remotePorts->virtualPortMode = true;
    remotePorts->start();

    auto* ownPorts = Tr::DirectMIDISubPortProvider::instance();
    ownPorts->excludeFamily (Tr::TypeCode::M2NH);
    ownPorts->excludeFamily (Tr::TypeCode::RMDH);
    ownPorts->start();

    Tr::AHMIDIFactory::getInstance()->virtualPortsDefault = true;
    OwnEndpoints::getInstance();
}

static bool isLetterOrDigit (char c)
{
    return Tarv::isDigit (c) || Tarv::isLetter (c);
}

BString decoratePortName (const BString& name)
{
    auto* settings = Tarv::ApplicationSettings::getExisting();
    if (name.isEmpty() || settings == nullptr)
        return name;

    const auto prefix = settings->getString ("MIDI.virtual", "NetPortPrefix");
    const auto suffix = settings->getString ("MIDI.virtual", "NetPortSuffix");
    std::string text (name.view());
    if (! prefix.isEmpty() && ! text.starts_with (prefix.view()))
        text.insert (0, std::string (prefix.view()) + (isLetterOrDigit (prefix.view().back()) ? " " : ""));
    if (! suffix.isEmpty() && ! text.ends_with (suffix.view()))
        text.append (isLetterOrDigit (suffix.view().front()) ? " " : "").append (suffix.view());
    return text;
}
