#include "midi/system/SystemOutput.h"

#include "foundation/BStringList.h"
#include "foundation/ErrorMessageCallback.h"
#include "midi/system/SystemFactory.h"

#include <utility>

namespace Tr
{

SystemOutput::SystemOutput (std::unique_ptr<MidiDeviceDescriptor> portDescriptor, SystemFactory& factory) :
    MidiOutputBase (std::move (portDescriptor)),
    family (factory),
    reportTimer (this, 0, false, "SystemOutput")
{
}

SystemOutput::~SystemOutput()
{
    close();
    reportTimer.stopAndWait();
}

bool SystemOutput::openImpl (Tarv::BStringList* messages)
{
    Tarv::BString error;
    const auto opened = family.openPort (*getDescriptor(), error);
    if (opened == nullptr)
    {
        if (messages != nullptr && ! error.isEmpty())
            messages->list.add (error);
        return false;
    }
    port.set (opened);
    handle = 1;
    opened->setReceiver (this);
    return true;
}

void SystemOutput::closeImpl (int64_t)
{
    if (const auto closed = port.get())
        closed->setReceiver (nullptr);
    port.set (nullptr);
}

bool SystemOutput::send (const MIDIMessage& message)
{
    const auto opened = port.get();
    if (opened == nullptr || message.length <= 0)
        return false;
    if (opened->send (message.data, static_cast<size_t> (message.length), message.timestamp))
        return true;
    if (message.length > 3)
    {
        refusedLength = message.length;
        reportTimer.start();
    }
    return false;
}

void SystemOutput::onTimer (Tarv::BTimer*)
{
    if (isOpen())
        Tarv::logWarning ("%s is too slow: a message of %d bytes was not sent.", displayName().c_str(),
                          refusedLength.load());
}

void SystemOutput::lost()
{
    // A listener may make the manager give this port up.
    if (const auto self = weak_from_this().lock())
        handleUnexpectedClose();
}

} // namespace Tr
