#pragma once

#include "netmidi/mdns/MDNSServiceDescriptor.h"
#include "platform/local_services.h"

#include <vector>

namespace Tr
{

// Knows which services were told, and says what is to be told next. Plain code, without a lock.
class MDNSChanges
{
public:
    enum class Event
    {
        discovered,
        changed,
        vanished
    };

    struct Notice
    {
        Event event;
        MDNSServiceDescriptor service;
    };

    // `found` are all services of one type, the latest one last.
    void update (const Tarv::BString& serviceType, const std::vector<platform::LocalService>& found);

    // What came together since the last call, in the order in which it is to be told.
    std::vector<Notice> take();

    const std::vector<platform::LocalService>& getKnown() const { return known; }

    void clear();

private:
    std::vector<platform::LocalService> known;
    std::vector<Notice> notices;
};

} // namespace Tr
