#include "app/panel/BContentPanel.h"
#include "app/panel/NotificationSettings.h"
#include "foundation/JuceText.h"
#include "gui/toolkit/boxes/DialogBoxW.h"
#include "gui/toolkit/window/BWindow.h"

using Tarv::BString;

BString BContentPanel::devicePromptId (const BString& peer)
{
    return peer.isEmpty() ? BString() : "tarvnet." + peer;
}

void BContentPanel::closeDevicePrompts (const BString& peer)
{
    if (peer.isEmpty())
        return;
    DialogBoxW::closeDialogs (Tarv::toJuce (devicePromptId (peer)));
    withdrawTrayNotice (peer);
}

void BContentPanel::notifyIncomingConnection (const BString& peer)
{
    closeDevicePrompts (peer);
    if (! Notify::incomingConnection.isOn() || suspended || BWindow::mainWindow->isInFront())
        return;
    showTrayNotice (BString::format ("Incoming connection from '%s'. Accept?", peer.c_str()));
    doCommand (100);
}

// --- Of the own protocol, on its threads --------------------------------------------------------------

void BContentPanel::incomingConnectionRequested (const Tr::NetMidiIdentity& peer)
{
    updateTrayStateSoon();
    runOnMessageThread ([this, name = nameOf (peer)] { handleIncomingConnection (name); });
}

// The icon follows every change.
void BContentPanel::devicePortsReady (const Tr::NetMidiIdentity&, Tr::ConnectionKind, Tr::MidiManagerDev&,
                                      Tr::MidiManagerDev&)
{
    updateTrayStateSoon();
}

void BContentPanel::deviceDisconnected (const Tr::NetMidiIdentity&, Tr::ConnectionKind, Tr::DisconnectCode,
                                        const BString&, Tr::MidiManagerDev&, Tr::MidiManagerDev&)
{
    updateTrayStateSoon();
}

void BContentPanel::connectionClosed (const Tr::NetMidiIdentity&, Tr::ConnectionKind, bool,
                                      Tr::DisconnectCode, const BString&)
{
    updateTrayStateSoon();
}

void BContentPanel::connectionStateChanged (const Tr::NetMidiIdentity&, Tr::ConnectionKind, Tr::SessionState)
{
    updateTrayStateSoon();
}

void BContentPanel::passwordRequested (const Tr::NetMidiIdentity&, bool)
{
    updateTrayStateSoon();
}

void BContentPanel::factoryChanged (Tr::NetMIDIFactoryBase&)
{
    updateTrayStateSoon();
}
