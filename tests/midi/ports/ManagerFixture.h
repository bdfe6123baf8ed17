#pragma once

#include "midi/ports/FakeFamily.h"
#include "midi/ports/MidiManager.h"
#include "midi/routing/MIDIAliasManager.h"
#include "midi/routing/MIDIRouter.h"
#include "platform/lock.h"
#include "support/WaitFor.h"

#include <gmock/gmock.h>
#include <string>
#include <vector>

namespace Tr
{

using support::waitFor;

// Records what a MidiManagerDeviceControlListener is told: "opened IN 0".
class ControlRecorder : public MidiManagerDeviceControlListener
{
public:
    ControlRecorder() { MidiManager::instance()->controlListeners.add (this); }

    ~ControlRecorder() override
    {
        if (auto* manager = MidiManager::getExisting())
            manager->controlListeners.remove (this);
    }

    void portOpening (int index, bool isInput) override { add ("opening", index, isInput); }

    void portOpened (int index, bool isInput) override { add ("opened", index, isInput); }

    void portClosing (int index, bool isInput) override { add ("closing", index, isInput); }

    void portClosed (int index, bool isInput) override { add ("closed", index, isInput); }

    void portStateChanged (int index, bool isInput) override { add ("changed", index, isInput); }

    void portLog (int, bool, const Tarv::BString& text) override { add ("log: " + text); }

    void portAlert (int, bool, const Tarv::BString& text) override { add ("alert: " + text); }

    std::vector<std::string> take()
    {
        const Lock hold (lock);
        return std::exchange (events, {});
    }

private:
    void add (const Tarv::BString& text)
    {
        const Lock hold (lock);
        events.emplace_back (text.c_str());
    }

    void add (const char* event, int index, bool isInput)
    {
        add (Tarv::BString::format ("%s %s %d", event, isInput ? "IN" : "OUT", index));
    }

    Mutex lock;
    std::vector<std::string> events;
};

// New managers for each test, and a family that was added to the MIDI manager. The manager isn't started yet.
class ManagerFixture : public testing::Test
{
protected:
    ManagerFixture() : manager (*MidiManager::instance()) { manager.addFactory (&family); }

    ~ManagerFixture() override
    {
        delete MidiManager::getExisting();
        delete MIDIRouter::getExisting();
        delete MIDIAliasManager::getExisting();
    }

    static MIDIAliasManager& aliases() { return *MIDIAliasManager::instance(); }

    static MIDIRouter& router() { return *MIDIRouter::instance(); }

    static MIDIAlias* in (const char* name) { return aliases().findAlias (name, MIDIAlias::input, true); }

    static MIDIAlias* out (const char* name) { return aliases().findAlias (name, MIDIAlias::output, true); }

    static MIDIRoute* connect (MIDIAlias* from, MIDIAlias* to)
    {
        return router().getRoute (router().addRoute (from, to));
    }

    // Plugs a port in or out, and has the manager refresh its list.
    void plug (bool isInput, const std::string& name, const std::string& id = {})
    {
        family.plug (isInput, name, id);
        manager.refreshDeviceList();
    }

    void unplug (bool isInput, const std::string& name)
    {
        family.unplug (isInput, name);
        manager.refreshDeviceList();
    }

    FakeFamily family;
    MidiManager& manager;
};

} // namespace Tr
