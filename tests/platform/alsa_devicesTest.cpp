#include "platform/linux/midi/alsa_devices.h"

#include <alsa/asoundlib.h>
#include <gmock/gmock.h>
#include <string>
#include <vector>

using platform::AlsaPortRecord;
using platform::findAlsaDevices;

static const std::string usb = "/sys/devices/pci0000:00/0000:00:14.0/usb1/1-2/1-2.3/1-2.3:1.0";

static AlsaPortRecord makeRecord (int client, int port, const char* clientName, const char* name,
                                  const std::string& cardPath = usb)
{
    AlsaPortRecord record{ client, port, true, clientName, name, 0, 0, (client - 16) / 4, cardPath };
    record.capabilities = SND_SEQ_PORT_CAP_READ | SND_SEQ_PORT_CAP_SUBS_READ | SND_SEQ_PORT_CAP_WRITE
                          | SND_SEQ_PORT_CAP_SUBS_WRITE;
    return record;
}

TEST (AlsaDevices, haveTheNameThatAMusicianReads)
{
    const struct
    {
        std::vector<AlsaPortRecord> records;
        std::vector<std::string> names;
    } cases[] = {
        { { makeRecord (20, 0, "Keystation 49", "Keystation 49 MIDI 1") }, { "Keystation 49" } },
        { { makeRecord (20, 0, "Keystation 49", "MIDI 1") }, { "Keystation 49" } },
        { { makeRecord (20, 0, "UM-2", "UM-2 MIDI 1"), makeRecord (20, 1, "UM-2", "UM-2 MIDI 2") },
          { "UM-2 MIDI 1", "UM-2 MIDI 2" } },
        { { makeRecord (20, 0, "Rig", "Port-0"), makeRecord (20, 1, "Rig", "") }, { "Rig Port-0", "Rig" } },
        { { makeRecord (14, 0, "Midi Through", "Midi Through Port-0", "") }, { "Midi Through Port-0" } },
        { { makeRecord (0, 0, "System", "Timer", "") }, {} },
    };

    for (const auto& test : cases)
    {
        std::vector<std::string> names;
        for (const auto& device : findAlsaDevices (test.records))
            names.push_back (device.name);
        EXPECT_EQ (names, test.names);
    }
}

TEST (AlsaDevices, areThoseOfTheKernelAndInstrumentsOfPrograms)
{
    std::vector<AlsaPortRecord> records (5, makeRecord (128, 0, "Program", "Wireless keys", ""));
    for (auto& record : records)
        record.isOfKernel = false;
    records[0].type = SND_SEQ_PORT_TYPE_HARDWARE;
    records[1].type = SND_SEQ_PORT_TYPE_APPLICATION;
    records[2].type = SND_SEQ_PORT_TYPE_HARDWARE;
    records[2].clientName = "TarvNet"; // a port of a hub
    records[3].type = SND_SEQ_PORT_TYPE_HARDWARE;
    records[3].capabilities |= SND_SEQ_PORT_CAP_NO_EXPORT;
    records[4].type = SND_SEQ_PORT_TYPE_HARDWARE;
    records[4].capabilities &= ~unsigned (SND_SEQ_PORT_CAP_SUBS_READ);

    const auto devices = findAlsaDevices (records);
    ASSERT_EQ (devices.size(), 2u);
    EXPECT_EQ (devices[0].id, "alsa:Program:Wireless keys");
    EXPECT_TRUE (devices[0].isInput && devices[0].isOutput);
    EXPECT_EQ (devices[1].id, "alsa:Program:Wireless keys #2");
    EXPECT_TRUE (! devices[1].isInput && devices[1].isOutput);
}

TEST (AlsaDevices, keepTheirIdWhenTheNumbersOfCardsAndBusesChange)
{
    const struct
    {
        AlsaPortRecord record;
        const char* id;
    } cases[] = {
        { makeRecord (21, 2, "Keys", "Keys"), "alsa:pci0000:00/0000:00:14.0/2.3:1:2" },
        { makeRecord (33, 2, "Keys", "Keys", "/sys/devices/pci0000:00/0000:00:14.0/usb3/3-2/3-2.3/3-2.3:1.0"),
          "alsa:pci0000:00/0000:00:14.0/2.3:1:2" },
        { makeRecord (20, 33, "Keys", "Keys"), "alsa:pci0000:00/0000:00:14.0/2.3:0:33" },
        { makeRecord (20, 0, "Keys", "Keys", "/sys/devices/platform/snd_virmidi.0"),
          "alsa:platform/snd_virmidi.0:0:0" },
    };

    for (const auto& test : cases)
        EXPECT_EQ (findAlsaDevices ({ test.record }).at (0).id, test.id);
}

// The kernel numbers the ports of a card's second MIDI device in this way, and also the clients of virtual
// devices.
TEST (AlsaDevices, knowTheirNumbersOnTheCard)
{
    const struct
    {
        int client, port, device, portThere;
    } cases[] = { { 20, 1, 0, 1 }, { 20, 33, 1, 1 }, { 24, 64, 2, 0 }, { 23, 0, 3, 0 } };

    for (const auto& test : cases)
    {
        const auto device = findAlsaDevices ({ makeRecord (test.client, test.port, "Keys", "Keys") }).at (0);
        EXPECT_EQ (device.rawDevice(), test.device);
        EXPECT_EQ (device.rawPort(), test.portThere);
    }
}

TEST (AlsaDevices, knowWhatJackServersCalledThem)
{
    const auto devices = findAlsaDevices ({ makeRecord (20, 0, "Keystation 49", "Keystation 49 MIDI 1"),
                                            makeRecord (24, 1, "UM-2 (Edirol)", "UM-2 MIDI 2") });

    const struct
    {
        const char* name;
        int device; // -1: none
    } cases[] = {
        { "alsa_pcm:Keystation-49/midi_playback_1", 0 },
        { "alsa_pcm:Keystation-49/midi_capture_1", 0 },
        { "alsa_pcm:Keystation-49/midi_capture_2", -1 },
        { "alsa_pcm:UM-2-(Edirol)/midi_capture_2", 1 },
        { "Keystation-49:midi/capture_1", 0 },
        { "Keystation-49", 0 }, // the name that this program showed
        { "in-hw-1-0-0-Keystation-49-MIDI-1", 0 },
        { "out-hw-3-0-0-Keystation-49-MIDI-1", 0 },
        { "a2j:Keystation 49 [20] (capture): Keystation 49 MIDI 1", 0 },
        { "a2j:Keystation 49 [28] (playback): Keystation 49 MIDI 1", 0 },
        { "a2j:UM-2 (Edirol) [20] (capture): UM-2 MIDI 2", 1 },
        { "alsa:seq:default:client_20:capture_0", -1 },
        { "alsa_pcm:Keystation-61/midi_playback_1", -1 },
        { "a2j:", -1 },
        { "in-hw-", -1 },
        { "", -1 },
        { "system:midi_capture_1", -1 },
    };

    for (const auto& test : cases)
        for (int i : { 0, 1 })
            EXPECT_EQ (isFormerName (devices[static_cast<size_t> (i)], test.name), i == test.device)
                << test.name << " " << i;
}

TEST (AlsaDevices, tellHowMuchWaitsInTheirBuffer)
{
    const std::string text = "UM-2\n\n"
                             "Output 0\n  Tx bytes     : 40\n"
                             "Output 1\n  Tx bytes     : 5000\n  Owner PID    : 1\n  Mode         : native\n"
                             "  Buffer size  : 4096\n  Avail        : 4000\n"
                             "Input 0\n  Buffer size  : 4096\n  Avail        : 3\n";
    EXPECT_EQ (platform::readWaitingBytes (text, 0), -1);
    EXPECT_EQ (platform::readWaitingBytes (text, 1), 96);
    EXPECT_EQ (platform::readWaitingBytes (text, 2), -1);
    EXPECT_EQ (platform::readWaitingBytes ("", 0), -1);
}
