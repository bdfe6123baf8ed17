#pragma once

#include "foundation/BString.h"
#include "foundation/BStringList.h"
#include "midi/ports/ManagerFixture.h"
#include "midi2/CIClock.h"
#include "midi2/Hex.h"
#include "midi2/MIDI2Factory.h"
#include "support/EventQueue.h"
#include "support/LogCapture.h"

#include <initializer_list>
#include <string>

namespace Tr
{

// MIDI ports whose devices are played by the test, and the family of MIDI 2.0 devices at these ports.
class CIFixture : public ManagerFixture, protected MIDIMessageListener
{
protected:
    CIFixture()
    {
        ciClockOffset = 0;
        manager.setStopped (false);
        for (const bool isInput : { true, false })
            for (const char* name : { "Synth", "Keys" })
                plug (isInput, name);
        family.onSend = [this] (const MIDIMessage& message)
        { sent.add (toHex (message.data, message.length)); };
        manager.addMessageListener (this);
    }

    ~CIFixture() override
    {
        delete MIDI2Factory::getExisting();
        manager.messageListeners.remove (this);
        manager.setStopped (true, true);
    }

    // Records what arrives at an input port, from the device or injected.
    void receive (MIDIAlias*, MIDIMessage& message, bool&) override
    {
        received.add (toHex (message.data, message.length));
    }

    int priority() const override { return 90; }

    // Executes commands. Returns the words that are left, and what was logged as an error.
    std::string run (std::initializer_list<const char*> words)
    {
        LogCapture log;
        Tarv::BStringList arguments;
        for (const char* word : words)
            arguments.list.add (word);
        factory.handleMasterCommand (arguments);
        std::string result;
        for (const auto& word : arguments.list)
            result += std::string (result.empty() ? "" : " ") + word.c_str();
        for (const auto& text : log.take())
            if (text.starts_with ("1 "))
                result += "|" + text.substr (2);
        return result;
    }

    template <typename Read>
    auto ask (Read&& read)
    {
        decltype (read()) result{};
        factory.work.runAndWait ([&] { result = read(); });
        return result;
    }

    MIDI2Device& device (const char* name)
    {
        return *ask ([&] { return factory.findDevice (name); });
    }

    // Creates and starts a device, and waits until it is active.
    MIDI2Device& start (const char* name, const char* port, MIDI2Device::Type type = MIDI2Device::myself)
    {
        run ({ "-midi2AddProxy", name, port, port });
        auto& made = device (name);
        factory.work.runAndWait (
            [&]
            {
                made.setType (type);
                made.info.setIdentity ({ 0x7D0000, 0x0201, 0x0003, 0x07060504, 0x0C, 512 });
                factory.startDevices();
            });
        EXPECT_TRUE (waitFor ([&] { return ask ([&] { return made.getState(); }) == MIDI2Device::active; }));
        return made;
    }

    // Returns a MUID as it is sent.
    static std::string wire (int muid)
    {
        std::string text;
        for (int i = 0; i < 4; ++i, muid >>= 7)
            text += Tarv::BString::format ("%02X", muid & 0x7F).c_str();
        return text;
    }

    std::string muidOf (MIDI2Device& asked)
    {
        return wire (ask ([&] { return asked.info.getMUID(); }));
    }

    // Returns the Discovery message of a remote device with this MUID. `size` is the longest SysEx that it
    // can receive.
    static std::string discovery (const std::string& muid = "6F1B2F05", const std::string& size = "00080000")
    {
        return "F07E7F0D7001" + muid + "7F7F7F7F" + "000102" + "0100" + "0200" + "03000000" + "0C" + size
               + "F7";
    }

    // Returns the next message whose type in MIDI-CI is `kind`, such as "71". Skips all others.
    static std::string next (support::EventQueue& events, const std::string& kind)
    {
        for (;;)
            if (const auto event = events.next(); event == "nothing came" || event.substr (8, 2) == kind)
                return event;
    }

    support::EventQueue sent, received;
    MIDI2Factory& factory = *MIDI2Factory::instance();
};

constexpr auto remoteMUID = "6F1B2F05";

} // namespace Tr
