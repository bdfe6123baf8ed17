#pragma once

#include "gui/network/ConnectionLook.h"
#include "gui/toolkit/panels/ComponentWithNewOrDeletedAnimations.h"
#include "gui/toolkit/widgets/Clicks.h"
#include "netmidi/PeerKey.h"

#include <vector>

class NetMIDIHostEntryProvider;
class ScrollableSubWindowContentPanel;
class TarvButton;

// A row of the device list: a light, what the derived class puts beside it, and a button "Hide" that comes up
// when the row is swiped to the left, or by the left arrow key. It belongs to its provider.
class NetMIDIHostEntry : public ComponentWithNewOrDeletedAnimations, protected juce::Button::Listener
{
public:
    explicit NetMIDIHostEntry (NetMIDIHostEntryProvider& source);

    virtual Tarv::BString getDisplayName() const = 0;  // The list sorts by it.
    virtual Tarv::BString getName() const = 0;         // of the device, in settings
    virtual Tarv::BString getPersistentId() const = 0; // for the number of its page
    virtual Tr::PeerKey getPeer() const = 0;

    // Idle: it is neither connected nor on the way to it.
    virtual bool isObsolete() const = 0;

    // It is connected as soon as it is there.
    virtual bool isAway() const = 0;

    // --- For the list -----------------------------------------------------------------------------------

    // By the user.
    void setHidden (bool shouldBeHidden);

    bool isHidden() const { return hidden; }

    // In which the device has rows. Covered: another one is shown in place of this one.
    void setProtocols (std::vector<Tarv::BString> ofDevice, bool shouldBeCovered);

    const std::vector<Tarv::BString>& getProtocols() const { return protocols; }

    bool isCovered() const { return covered; }

    // How settings know that it is hidden.
    Tarv::BString getHiddenEntryKey() const;

    // By their titles, then by protocol.
    static bool isBefore (const NetMIDIHostEntry& a, const NetMIDIHostEntry& b);

    // What a click on the row opens; null when there is nothing more to say.
    virtual std::unique_ptr<ScrollableSubWindowContentPanel> createDetailsPanel();

    NetMIDIHostEntryProvider& getProvider() const { return provider; }

    void parentHierarchyChanged() override;

    void lookAndFeelChanged() override { showLook(); }

    bool keyPressed (const juce::KeyPress& key) override;
    void focusOfChildComponentChanged (FocusChangeType cause) override;

    void paintOverChildren (juce::Graphics& g) override;

protected:
    // A click on the row.
    virtual void openDetails();

    virtual void protocolsChanged() {}

    // Places what the derived class shows between the two edges. Returns how high it is.
    virtual int layoutRow (int left, int right) = 0;

    void setStatus (ConnectionLook::Light light, ConnectionLook::Blink blink);
    void setBlinking (juce::Component& component, ConnectionLook::Blink blink);
    void notifyEntryChanged();

    void buttonClicked (juce::Button* button) override;

private:
    class StatusIndicator : public juce::Component
    {
    public:
        void show (ConnectionLook::Light newLight);
        void paint (juce::Graphics& g) override;

    private:
        ConnectionLook::Light light = ConnectionLook::Light::none;
    };

    // Hears the row's texts too, which take the mouse for themselves.
    struct Swipe : juce::MouseListener
    {
        explicit Swipe (NetMIDIHostEntry& swipedRow) : row (swipedRow) {}

        void mouseDrag (const juce::MouseEvent& event) override;
        void mouseUp (const juce::MouseEvent& event) override;

        NetMIDIHostEntry& row;
        int startOffset = 0;
        bool dragging = false;
    };

    void swipeTo (int offset);
    void showLook();
    void layoutContent() override;
    void rowDeleteFinished() override;

    NetMIDIHostEntryProvider& provider;
    bool hidden = false;
    std::vector<Tarv::BString> protocols;
    bool covered = false;
    int swipeOffset = 0; // 0 or less
    int revealWidth = 0; // 0 before the first layout
    StatusIndicator* indicator;
    TarvButton* hideButton;
    Swipe swipe{ *this };
    Clicks clicks;
};
