#include "midi/ports/MidiDeviceBase.h"
#include "midi/virtual/ZMIDIFactory.h"
#include "support/LogCapture.h"

#include <gtest/gtest.h>

// A computer without virtual ports: nothing but the question for them may be called.
bool platform::hasZmidiLibrary()
{
    return false;
}

static int reportCall()
{
    ADD_FAILURE() << "the missing library was called";
    return -1;
}

int ZMIDI_GetVersion()
{
    return reportCall();
}

int ZMIDI_IsBusInstalled()
{
    return reportCall();
}

int ZMIDI_GetPortCount (const char*)
{
    return reportCall();
}

int ZMIDI_GetPortInfo (const char*, int, ZMIDI_PORT*)
{
    return reportCall();
}

int ZMIDI_GetPortIndexByName (const char*, const char*)
{
    return reportCall();
}

int ZMIDI_AddPort (const char*, const char*, const char*, int)
{
    return reportCall();
}

int ZMIDI_RemovePort (const char*, int)
{
    return reportCall();
}

int ZMIDI_Connect (const char*, int, int, ZMIDI_CALLBACK, void*, ZMIDI_HANDLE*)
{
    return reportCall();
}

int ZMIDI_Disconnect (ZMIDI_HANDLE, int)
{
    return reportCall();
}

int ZMIDI_Send (ZMIDI_HANDLE, const uint8_t*, uint32_t)
{
    return reportCall();
}

const char* ZMIDI_GetErrorString (int)
{
    reportCall();
    return nullptr;
}

TEST (MissingBus, everythingFails)
{
    LogCapture log;
    auto& factory = *Tr::ZMIDIFactory::instance();
    factory.setBusName ("Bus");
    EXPECT_FALSE (factory.isLibraryAvailable());
    EXPECT_FALSE (factory.addPortPair ("A", false));
    EXPECT_TRUE (log.take().empty());
    EXPECT_FALSE (factory.addPortPair ("A", true));
    EXPECT_EQ (log.take(), std::vector<std::string>{
                               "1 Virtual MIDI Ports (ZMIDI) are not installed. Re-run the installer." });
    EXPECT_FALSE (factory.removePort (0));
    EXPECT_FALSE (factory.removePortByName ("A"));
    EXPECT_FALSE (factory.setPortCount ("A", 1));
    EXPECT_FALSE (factory.hasPortName ("A"));
    EXPECT_EQ (factory.count (true), 0);
    EXPECT_EQ (factory.listBusPorts (nullptr, "Bus", ""), 0);
    Tarv::BStringList names;
    factory.displayNames (true, names);
    EXPECT_TRUE (names.list.isEmpty());

    const Tr::MidiDeviceDescriptor descriptor (&factory, true, 0, "A Virtual In", "00000001", "x", "A");
    const std::shared_ptr<Tr::MidiDeviceBase> port = factory.createPort (descriptor);
    EXPECT_FALSE (port->open());
    EXPECT_EQ (log.take(), std::vector<std::string>{ "3 Virtual MIDI library is not installed." });
}
