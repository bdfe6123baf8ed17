#pragma once

#include "gui/network/EnterPasswordPanel.h"
#include "gui/toolkit/panels/SubWindowContentPanel.h"
#include "netmidi/NetMIDIFactoryBase.h"
#include "transports/netmidi2/M2NetClientDevice.h"

#include <functional>
#include <memory>

// Asks for what a host of Network MIDI 2.0 wants to know before it lets us in, and again when that was wrong.
// It closes itself once the host asks no more.
class M2NetPasswordPage : public ScrollableSubWindowContentPanel,
                          private EnterPasswordPanel::Listener,
                          private Tr::NetMIDIFactoryBase::Listener
{
public:
    M2NetPasswordPage (const std::shared_ptr<Tr::M2NetClientDevice>& client,
                       std::function<void()> endConnection);
    ~M2NetPasswordPage() override;

    void subWindowSettled() override;

    // `failures` is what was wrong with the last answer: M2Net::Failure.
    static juce::String describe (int failures, int attempts);

private:
    void factoryChanged (Tr::NetMIDIFactoryBase&) override { triggerAsyncUpdate(); }

    void handleAsyncUpdate() override;
    void followSession();
    void ask (EnterPasswordPanel::Mode mode);
    void fillInStored();
    void okClicked (EnterPasswordPanel&) override;
    void cancelClicked (EnterPasswordPanel&) override;
    void layoutContent() override;

    const std::shared_ptr<Tr::M2NetClientDevice> device;
    const int32_t serialNumber; // The object may serve another peer later.
    const std::function<void()> cancel;
    EnterPasswordPanel form{ *this, EnterPasswordPanel::userAndPassword };
    TarvLabel status; // while the host decides
};
