#pragma once

#include "gui/network/NetMIDIHostEntry.h"

class BImageButton;
class TarvLabel;

namespace Tarv
{
class BDrawableComponent;
}

// A row with a title, a line about the connection, and the buttons that begin and end it.
class ConnectionRow : public NetMIDIHostEntry
{
protected:
    ConnectionRow (NetMIDIHostEntryProvider& source, const juce::String& logoPicture);

    void show (const juce::String& title, const ConnectionLook& newLook, bool hasWebPage);

    virtual void connectClicked() = 0;    // or "Confirm"
    virtual void disconnectClicked() = 0; // or whatever ends it
    virtual Tarv::BString getWebPage() const = 0;

    virtual void passwordClicked() {}

    void buttonClicked (juce::Button* button) override;

private:
    int layoutRow (int left, int right) override;
    void updateButton (TarvButton& button, const ConnectionLook::Button& wanted, const char* shortText);

    ConnectionLook look;
    Tarv::BDrawableComponent* logo;
    TarvLabel *titleLabel, *statusLabel;
    BImageButton* webConfigButton;
    TarvButton *connectButton, *disconnectButton, *passwordButton;
    int wideButtonWidth, narrowButtonWidth;
};
