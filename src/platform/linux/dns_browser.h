#pragma once

#include "platform/linux/dns_link.h"

#include <map>
#include <random>

namespace platform::dns
{

// Asks for services and hosts and remembers what was heard. Packets, links and times come in; packets and
// results go to the lists that its owner gave.
class Browser
{
public:
    Browser (std::vector<OutgoingPacket>& packetsToSend, std::vector<Result>& resultsToReport,
             std::minstd_rand& randomNumbers);

    void setLinks (const std::vector<Link>&, Time now);

    // Reports every packet that tells something about the type. Interface 0 means all.
    void browse (uint64_t request, const Name& type, uint32_t interfaceNumber, Time now);

    // Reports the service once, or status 1460.
    void resolve (uint64_t request, const Name& instance, uint32_t interfaceNumber, Time now);

    // Reports the host's address records once; none when nobody answered within 1 s.
    void lookUp (uint64_t request, const Name& host, bool withIPv6, Time now);

    void cancel (uint64_t request);
    void receive (const Packet& response, const Link&, Time now);
    void advance (Time now);
    Time nextDue() const;

private:
    struct Heard
    {
        Record record;
        uint32_t interfaceNumber;
        Time time, expires;
        Time leaves = never; // its host has announced other addresses in its place
    };

    struct Question
    {
        uint32_t link;
        int step;
        Time due;
    };

    struct Browse
    {
        Name type;
        uint32_t interfaceNumber;
        std::vector<Question> questions;
    };

    struct Resolve
    {
        Name instance;
        uint32_t interfaceNumber;
        Time started;
        int step;
        bool hasAskedForHost;

        Time due() const { return started + step * 1000; }
    };

    struct LookUp
    {
        Name host;
        bool withIPv6;
        Time nextQuestion, end;
        std::vector<Record> found;
    };

    struct Asked
    {
        uint32_t link;
        Packet packet;
    };

    void askForInstances (Browse&, Question&, Time now);
    static void addTo (LookUp&, const Record&, Time now);
    void ask (const Link&, Packet);
    void ask (uint32_t interfaceNumber, const Name&, std::initializer_list<uint16_t> types);
    bool isAnswer (const Packet&, const Link&) const;

    bool isWanted (const Record&) const;
    bool isHostOf (const Name& host, const Name& type) const;
    bool belongsTo (const Record&, const Name& type) const;
    bool remember (const Record&, const Link&, Time now);
    bool hasRoomFor (const Record&, const Link&, Time now);
    void replaceOtherAddresses (const Record&, const Link&, Time now);
    void reportLeavingAddresses (Time now);
    void report (const std::vector<Record>&, uint32_t interfaceNumber);
    const Heard* find (const Name&, uint16_t type, uint32_t interfaceNumber, Time now) const;
    bool complete (Service&, uint32_t interfaceNumber, Time now) const;

    std::vector<OutgoingPacket>& packets;
    std::vector<Result>& results;
    std::minstd_rand& random;

    std::vector<Link> links;
    std::vector<Heard> cache;
    std::vector<Asked> asked; // over direct links, the last ones
    std::map<uint64_t, Browse> browses;
    std::map<uint64_t, Resolve> resolves;
    std::map<uint64_t, LookUp> lookUps;
};

} // namespace platform::dns
