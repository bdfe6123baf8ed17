#include "support/AlsaProgram.h"

#include <algorithm>
#include <chrono>
#include <poll.h>
#include <thread>

namespace support
{

using platform::AlsaClient;

AlsaProgram::AlsaProgram (const std::string& partner)
{
    int error = 0;
    client = AlsaClient::open (error);
    port = client->makePort ("peer", { SND_SEQ_PORT_CAP_READ | SND_SEQ_PORT_CAP_WRITE, 0 });
    for (const auto& other : client->listPorts())
        if (other.clientName == "TarvNet" && other.name == partner && other.client != client->number())
            found = other;
    if (! found)
        return;
    const snd_seq_addr_t own{ static_cast<uint8_t> (client->number()), static_cast<uint8_t> (port) };
    const snd_seq_addr_t theirs{ static_cast<uint8_t> (found->client), static_cast<uint8_t> (found->port) };
    client->connect (own, theirs);
    client->connect (theirs, own);
}

void AlsaProgram::send (const Bytes& message) const
{
    constexpr size_t pieceSize = 256;
    for (size_t start = 0; start < message.size(); start += pieceSize)
    {
        client->send (port, message.data() + start, std::min (pieceSize, message.size() - start));
        if (message.size() > pieceSize)
            std::this_thread::sleep_for (std::chrono::milliseconds (1));
    }
}

AlsaProgram::Bytes AlsaProgram::receive (size_t count) const
{
    Bytes all;
    while (all.size() < count)
    {
        bool isOverrun = false;
        if (const auto* event = client->receive (isOverrun))
        {
            const auto bytes = client->decode (*event);
            all.insert (all.end(), bytes.begin(), bytes.end());
            continue;
        }
        pollfd waited{ client->descriptor(), POLLIN, 0 };
        if (isOverrun || poll (&waited, 1, 20000) == 0)
            break;
    }
    return all;
}

} // namespace support
