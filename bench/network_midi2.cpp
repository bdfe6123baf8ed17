#include "SessionBench.h"
#include "transports/netmidi2/M2Net_MMInit.h"

// Measures what a session of Network MIDI 2.0 costs.
int main (int count, char** arguments)
{
    using namespace Tr;
    const auto openHost = [] (M2NetHostFactory& hosts)
    { return hosts.getOrCreateHost (M2NetHost::mainHost, "Bench", "bench-id", false)->getPort(); };
    return SessionBench<M2Net_MMInit, M2NetClientFactory, M2NetHostFactory> (openHost, 10)
        .run (count, arguments);
}
