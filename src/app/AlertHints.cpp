#include "app/AlertHints.h"

#include "foundation/ErrorMessageCallback.h"

// The names of peers stay out of the commands: people copy these into a shell.
static const struct
{
    const char* alert;
    const char* purpose;
    const char* command;
} answers[] = { { "NetMIDIConfirm", "allow it", "-netConnectOrAccept NAME" },
                { "NetMIDIEnterPassword", "send one", "-netSendPassword PASSWORD" },
                { "NetMIDI2Confirm", "allow it", "-nm2hConnect NAME" },
                { "NetMIDI2EnterPassword", "send one",
                  "-nm2cSendPassword NAME PASSWORD (or -nm2cSendUserPassword NAME USER PASSWORD)" } };

AlertHints::~AlertHints()
{
    if (auto* alerts = Tarv::Alerts::getExisting())
        alerts->removeListener (this);
}

void AlertHints::onAlertNew (const Tarv::Alert& alert)
{
    for (const auto& [question, purpose, command] : answers)
        if (alert.id == question)
            Tarv::logInfo ("To %s, start the program once more with: %s", purpose, command);
}

void AlertHints::onAlertChanged (const Tarv::Alert& alert)
{
    onAlertNew (alert);
}
