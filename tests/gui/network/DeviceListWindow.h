#pragma once

#include "gui/network/list/NetMIDIHostEntry.h"
#include "gui/network/list/NetMIDIHostList.h"
#include "gui/network/list/NetMIDIProviderDevices.h"
#include "gui/pages/PageWindow.h"
#include "gui/toolkit/panels/TarvVerticalScrollbox.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

// A main window with the device list.
class DeviceListWindow : public PageWindow
{
public:
    explicit DeviceListWindow (const std::vector<NetMIDIProviderDevices::Protocol>& protocols)
    {
        Tarv::ApplicationSettings::getInstance()->removeSection ("NetMIDI.HostList");
        NetMIDIHostList::Providers providers;
        for (const auto& protocol : protocols)
            providers.push_back (std::make_unique<NetMIDIProviderDevices> (protocol));
        auto owner = std::make_unique<NetMIDIHostList> (controller, std::move (providers));
        list = owner.get();
        box = std::make_unique<TarvVerticalScrollbox> (std::move (owner));
        main.addAndMakeVisible (*box);
        box->setBounds (main.getLocalBounds());
        list->start();
    }

    ~DeviceListWindow() override
    {
        list->stop();
        controller.closeAll();
        box = nullptr;
        delete Tr::NetMidiManagerImpl::getExisting();
    }

    // Returns the family's devices without the withdrawn ones.
    static Tr::NetMIDIFactoryBase::Devices devicesOf (const Tr::NetMIDIFactoryBase& family)
    {
        auto devices = family.getDevices();
        std::erase_if (devices, [] (const auto& device) { return device->deleted.load(); });
        return devices;
    }

    // Waits until the list has `rows` rows, clicks on the one at `index`, and waits for its page.
    void openRow (size_t rows = 1, size_t index = 0)
    {
        ASSERT_TRUE (support::runUntil ([&] { return list->getEntries().size() == rows && isStill(); }));
        support::runMessages();
        support::click (*list->getEntries()[index]);
        ASSERT_TRUE (support::runUntil ([&] { return page() != nullptr && isStill(); }));
    }

    juce::Component* page()
    {
        auto* top = controller.getTopSubWindow();
        return top == nullptr ? nullptr
                              : support::find<NetMIDIDeviceDetails> (*top, [] (auto&) { return true; });
    }

    // Returns the visible label on the page with exactly this text, or the text box that contains it.
    juce::Component* findText (const juce::String& text)
    {
        return page() == nullptr
                   ? nullptr
                   : support::find<juce::Component> (
                       *page(),
                       [&] (juce::Component& part)
                       {
                           const auto* label = dynamic_cast<juce::Label*> (&part);
                           const auto* lines = dynamic_cast<juce::TextEditor*> (&part);
                           return part.isShowing()
                                  && ((label != nullptr && label->getText() == text)
                                      || (lines != nullptr && lines->getText().contains (text)));
                       });
    }

    bool shows (const juce::String& text) { return findText (text) != nullptr; }

    juce::TextEditor* field (const juce::String& name)
    {
        return page() == nullptr ? nullptr
                                 : support::find<juce::TextEditor> (
                                     *page(), [&] (juce::TextEditor& editor)
                                     { return editor.getName() == name && editor.isShowing(); });
    }

    NetMIDIHostList* list;

private:
    std::unique_ptr<TarvVerticalScrollbox> box;
};
