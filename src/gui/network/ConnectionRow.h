#pragma once

#include "gui/network/NetMIDIHostEntry.h"

class BImageButton;
class ConnectionDetailsPage;
class TarvLabel;

namespace Tarv
{
class BDrawableComponent;
}

// A row with a title, a line about the connection, and the buttons that begin and end it.
class ConnectionRow : public NetMIDIHostEntry
{
public:
    ~ConnectionRow() override;

    virtual void connectClicked() = 0;    // or "Confirm"
    virtual void disconnectClicked() = 0; // Ends the connection or the wait for one. The address stays.

    // What the button beside "Connect" says, here and on the page.
    void disconnectOrRemove();

    // --- For its page -------------------------------------------------------------------------------------

    // It hears of every change, and of the row's end.
    void setDetailsPage (ConnectionDetailsPage* newPage);

    bool hasPage() const; // It is open.

    // What the row calls the device: its name, and for example that it was added by address.
    juce::String getTitle() const;

    const ConnectionLook& getLook() const { return look; }

    const juce::String& getLogoPicture() const { return logoPicture; }

    bool hasWebPage() const;
    void openWebPage();

protected:
    ConnectionRow (NetMIDIHostEntryProvider& source, const juce::String& picture);

    void show (const juce::String& title, const ConnectionLook& newLook, bool hasWebPage);

    virtual Tarv::BString getWebPage() const = 0;

    virtual void removeClicked() = 0; // Forgets the address that the user gave.

    virtual void passwordClicked() {}

    void buttonClicked (juce::Button* button) override;

private:
    void protocolsChanged() override;
    int layoutRow (int left, int right) override;
    void updateButton (TarvButton& button, const ConnectionLook::Button& wanted, const char* shortText);

    const juce::String logoPicture;
    SafePointer<ConnectionDetailsPage> page;
    ConnectionLook look;
    Tarv::BDrawableComponent* logo;
    TarvLabel *titleLabel, *statusLabel;
    BImageButton* webConfigButton;
    TarvButton *connectButton, *disconnectButton, *passwordButton;
    int wideButtonWidth, narrowButtonWidth;
};
