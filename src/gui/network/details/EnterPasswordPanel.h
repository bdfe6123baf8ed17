#pragma once

#include "foundation/BString.h"
#include "gui/toolkit/panels/SolidComponent.h"
#include "gui/toolkit/widgets/MultilineLabel.h"
#include "gui/toolkit/widgets/TarvButton.h"
#include "gui/toolkit/widgets/TarvLabel.h"
#include "gui/toolkit/widgets/TarvTextEditor.h"

// A framed form that asks for a user name, a password or both. It knows nothing about devices: its owner
// fills it in and receives the answers. It sets its own height.
class EnterPasswordPanel : public SolidComponent
{
public:
    enum Mode
    {
        userAndPassword,
        passwordOnly,
        userOnly
    };

    // After a click on either button, the form stays visible and keeps its texts.
    class Listener
    {
    public:
        virtual ~Listener() = default;

        virtual void okClicked (EnterPasswordPanel& form) = 0; // also called for Return in the last field
        virtual void cancelClicked (EnterPasswordPanel& form) = 0;
    };

    EnterPasswordPanel (Listener& owner, Mode firstMode);

    void setMode (Mode newMode);

    Mode getMode() const { return mode; }

    void setMessage (const juce::String& text);

    void setUsernameCaption (const juce::String& text)
    {
        usernameLabel.setText (text, juce::dontSendNotification);
    }

    void setUsername (const Tarv::BString& text);
    void setPassword (const Tarv::BString& text);

    // These return an empty text if the form doesn't have this field in its mode.
    Tarv::BString getUsername() const; // without blanks around it
    Tarv::BString getPassword() const;

    // Gives the keyboard focus to the first empty field, or to the last field if none is empty. Selects its
    // text, so that typing replaces it.
    void focusField();

private:
    void addField (TarvLabel& label, TarvTextEditor& field);
    void update();
    void layoutContent() override;
    void paintBackground (juce::Graphics& g, juce::Colour colour) override;

    Listener& listener;
    Mode mode;
    MultilineLabel message;
    TarvLabel usernameLabel{ "Username:" }, passwordLabel{ "Password:" };
    TarvTextEditor usernameField{ "eUsername" }, passwordField{ "ePassword" };
    TarvButton okButton{ "OK" }, cancelButton{ "Cancel" };
};
