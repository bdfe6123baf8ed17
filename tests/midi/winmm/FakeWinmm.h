#pragma once

#include "platform/registry.h"
#include "platform/winmm.h"

#include <algorithm>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

// Stands in the place of the system's MIDI devices and its registry. The test says what there is and plays
// the driver. Include it in one source file of a test program.
struct FakeWinmm
{
    struct Device
    {
        std::u16string name;
        std::u16string path;
    };

    struct Open
    {
        uint32_t id;
        MidiCallback callback;
        uintptr_t instance;
        bool isInput;
    };

    enum class Completion
    {
        atOnce,
        whenAsked,
        atClose
    };

    std::vector<Device> devices[2]; // outputs, inputs
    std::u16string mapper;
    std::map<std::string, std::string> registry; // "key|name" to text
    std::map<std::string, std::vector<std::string>> registryKeys;
    Completion completion = Completion::atOnce;

    std::mutex lock;
    std::map<uintptr_t, Open> open;
    uintptr_t lastHandle = 0;
    std::deque<MIDIHDR*> buffers; // of the inputs
    std::vector<MIDIHDR*> unfinished;
    std::vector<std::string> calls;

    static FakeWinmm& get()
    {
        static FakeWinmm fake;
        return fake;
    }

    void note (const std::string& text)
    {
        const std::lock_guard hold (lock);
        calls.push_back (text);
    }

    std::vector<std::string> takeCalls()
    {
        const std::lock_guard hold (lock);
        return std::exchange (calls, {});
    }

    uintptr_t find (uint32_t id, bool isInput)
    {
        const std::lock_guard hold (lock);
        for (const auto& [handle, object] : open)
            if (object.id == id && object.isInput == isInput)
                return handle;
        return 0;
    }

    // The driver calls back.
    void send (uintptr_t handle, uint32_t message, uintptr_t first)
    {
        std::unique_lock hold (lock);
        const auto found = open.find (handle);
        if (found == open.end())
            return;
        const auto object = found->second;
        hold.unlock();
        object.callback (handle, message, object.instance, first, 0);
    }

    // Fills the next buffer. False when there is none.
    bool sendLong (uintptr_t handle, const std::vector<uint8_t>& bytes)
    {
        MIDIHDR* header = nullptr;
        {
            const std::lock_guard hold (lock);
            if (buffers.empty())
                return false;
            header = buffers.front();
            buffers.pop_front();
        }
        std::copy (bytes.begin(), bytes.end(), header->data);
        header->recorded = static_cast<uint32_t> (bytes.size());
        send (handle, MIM_LONGDATA, reinterpret_cast<uintptr_t> (header));
        return true;
    }

    size_t countBuffers()
    {
        const std::lock_guard hold (lock);
        return buffers.size();
    }

    void finish (uintptr_t handle)
    {
        std::vector<MIDIHDR*> headers;
        {
            const std::lock_guard hold (lock);
            headers.swap (unfinished);
        }
        for (auto* header : headers)
            send (handle, MOM_DONE, reinterpret_cast<uintptr_t> (header));
    }

    const Device* device (bool isInput, uintptr_t id) const
    {
        return id < devices[isInput].size() ? &devices[isInput][id] : nullptr;
    }
};

inline FakeWinmm& fake()
{
    return FakeWinmm::get();
}

static MMRESULT getCaps (bool isInput, uintptr_t id, MIDICAPS* caps)
{
    const auto* device = fake().device (isInput, id);
    if (device == nullptr && (id != MIDI_MAPPER || fake().mapper.empty()))
        return 1;
    const auto& name = device == nullptr ? fake().mapper : device->name;
    if (name == u"no caps")
        return 1;
    name.copy (caps->name, name.size());
    return 0;
}

static MMRESULT query (bool isInput, uintptr_t id, uint32_t message, uintptr_t first)
{
    const auto* device = fake().device (isInput, id);
    if (device == nullptr)
        return 1;
    if (message == DRV_QUERYDEVICEINTERFACESIZE)
        *reinterpret_cast<uint32_t*> (first) = static_cast<uint32_t> (device->path.size() + 1) * 2;
    else
        device->path.copy (reinterpret_cast<char16_t*> (first), device->path.size());
    return 0;
}

static MMRESULT openDevice (uintptr_t* handle, const FakeWinmm::Open& object)
{
    if (fake().device (object.isInput, object.id) == nullptr)
        return MMSYSERR_ALLOCATED;
    const std::lock_guard hold (fake().lock);
    *handle = ++fake().lastHandle;
    fake().open.emplace (*handle, object);
    return 0;
}

static MMRESULT closeDevice (uintptr_t handle)
{
    const std::lock_guard hold (fake().lock);
    fake().buffers.clear();
    return fake().open.erase (handle) == 1 ? 0 : MMSYSERR_INVALHANDLE;
}

uint32_t midiInGetNumDevs()
{
    return static_cast<uint32_t> (fake().devices[1].size());
}

uint32_t midiOutGetNumDevs()
{
    return static_cast<uint32_t> (fake().devices[0].size());
}

MMRESULT midiInGetDevCapsW (uintptr_t id, MIDICAPS* caps, uint32_t)
{
    return getCaps (true, id, caps);
}

MMRESULT midiOutGetDevCapsW (uintptr_t id, MIDICAPS* caps, uint32_t)
{
    return getCaps (false, id, caps);
}

MMRESULT midiInMessage (uintptr_t id, uint32_t message, uintptr_t first, uintptr_t)
{
    return query (true, id, message, first);
}

MMRESULT midiOutMessage (uintptr_t id, uint32_t message, uintptr_t first, uintptr_t)
{
    return query (false, id, message, first);
}

MMRESULT midiInOpen (HMIDIIN* handle, uint32_t id, MidiCallback callback, uintptr_t instance, uint32_t)
{
    return openDevice (handle, { id, callback, instance, true });
}

MMRESULT midiOutOpen (HMIDIOUT* handle, uint32_t id, MidiCallback callback, uintptr_t instance, uint32_t)
{
    return openDevice (handle, { id, callback, instance, false });
}

MMRESULT midiInGetID (HMIDIIN, uint32_t*)
{
    return MMSYSERR_INVALHANDLE;
}

MMRESULT midiOutGetID (HMIDIOUT, uint32_t*)
{
    return MMSYSERR_INVALHANDLE;
}

MMRESULT midiInPrepareHeader (HMIDIIN, MIDIHDR*, uint32_t)
{
    return 0;
}

MMRESULT midiInUnprepareHeader (HMIDIIN, MIDIHDR*, uint32_t)
{
    return 0;
}

MMRESULT midiInAddBuffer (HMIDIIN handle, MIDIHDR* header, uint32_t)
{
    const std::lock_guard hold (fake().lock);
    if (! fake().open.contains (handle))
        return MMSYSERR_INVALHANDLE;
    fake().buffers.push_back (header);
    return 0;
}

MMRESULT midiInStart (HMIDIIN)
{
    return 0;
}

MMRESULT midiInStop (HMIDIIN)
{
    return 0;
}

MMRESULT midiInReset (HMIDIIN)
{
    fake().note ("reset");
    return 0;
}

MMRESULT midiInClose (HMIDIIN handle)
{
    return closeDevice (handle);
}

MMRESULT midiOutShortMsg (HMIDIOUT, uint32_t message)
{
    fake().note ("short " + std::to_string (message));
    return 0;
}

MMRESULT midiOutPrepareHeader (HMIDIOUT, MIDIHDR*, uint32_t)
{
    return 0;
}

MMRESULT midiOutUnprepareHeader (HMIDIOUT, MIDIHDR*, uint32_t)
{
    return 0;
}

MMRESULT midiOutLongMsg (HMIDIOUT handle, MIDIHDR* header, uint32_t)
{
    fake().note ("long " + std::to_string (header->length));
    {
        const std::lock_guard hold (fake().lock);
        fake().unfinished.push_back (header);
    }
    if (fake().completion == FakeWinmm::Completion::atOnce)
        fake().finish (handle);
    return 0;
}

MMRESULT midiOutClose (HMIDIOUT handle)
{
    fake().finish (handle);
    return closeDevice (handle);
}

MMRESULT midiInGetErrorTextW (MMRESULT, char16_t*, uint32_t)
{
    return 1;
}

MMRESULT midiOutGetErrorTextW (MMRESULT, char16_t*, uint32_t)
{
    return 1;
}

namespace platform
{

bool hasMidiServer()
{
    return true;
}

std::optional<std::string> registryText (RegistryRoot, const std::string& key, const std::string& name)
{
    const auto found = fake().registry.find (key + "|" + name);
    return found == fake().registry.end() ? std::nullopt : std::optional (found->second);
}

std::vector<std::string> registrySubkeys (RegistryRoot, const std::string& key)
{
    return fake().registryKeys[key];
}

bool registryRemove (RegistryRoot, const std::string&, const std::string&)
{
    return true;
}

} // namespace platform
