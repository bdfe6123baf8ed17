#pragma once

#include "netmidi/mdns/MDNSServiceDescriptor.h"
#include "platform/local_services.h"

#include <vector>

namespace Tr
{

// Remembers which services were reported to listeners, and lists what is to be reported next. Not
// thread-safe.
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

    // `found`: all services of this type, the latest one last.
    void update (const Tarv::BString& serviceType, const std::vector<platform::LocalService>& found);

    // Returns all notices since the last call, in the order in which they are to be reported.
    std::vector<Notice> take();

    const std::vector<platform::LocalService>& getKnown() const { return known; }

    void clear();

private:
    std::vector<platform::LocalService> known;
    std::vector<Notice> notices;
};

} // namespace Tr
