#include "SessionBench.h"
#include "transports/rtpmidi/RtpMidi_MMInit.h"

// Measures what a session of RTP-MIDI costs.
int main (int count, char** arguments)
{
    using namespace Tr;
    const auto openHost = [] (RtpMidiHostFactory& hosts)
    { return hosts.getOrCreateHost ("Bench")->getPort(); };
    return SessionBench<RtpMidi_MMInit, RtpMidiClientFactory, RtpMidiHostFactory> (openHost, 5)
        .run (count, arguments);
}
