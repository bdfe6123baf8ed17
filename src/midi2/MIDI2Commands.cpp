#include "midi2/MIDI2Commands.h"

#include "foundation/BStringList.h"
#include "foundation/Files.h"
#include "midi/master/KsMasterBase.h"
#include "midi2/MIDI2Device.h"
#include "midi2/MIDI2Factory.h"
#include "midi2/MIDICIPropertyExchangeHandler.h"

#include <functional>
#include <string>
#include <vector>

namespace Tr
{

using Tarv::BString;
using Values = std::vector<BString>;

namespace
{

void report (const BString& text)
{
    KsMasterBase::reportMessage (text, 2);
}

struct Row
{
    BString word;
    size_t valueCount;
    const char* missing; // reported when there are fewer; %s is the word as typed
    std::function<void (const Values&)> run;
};

class Commands
{
public:
    explicit Commands (MIDI2Factory& factoryToChange) : factory (factoryToChange) {}

    std::vector<Row> makeTable();

private:
    // Calls the function for the device of that name, if there is one. The rest is announced.
    template <typename Change>
    bool change (const BString& name, const char* context, Change&& function)
    {
        auto* const device = factory.findDevice (name, context);
        if (device == nullptr)
            return false;
        function (*device);
        factory.markChanged();
        return true;
    }

    void addProxy (const Values& values);
    void setPorts (const Values& values);
    void enable (const BString& name);
    void setIds (const Values& values);
    void setPropertyExchange (const BString& name, bool on);
    void setType (const Values& values);
    void setPropertiesFile (const Values& values);
    void setDeviceInfo (const Values& values);

    MIDI2Factory& factory;
};

std::vector<Row> Commands::makeTable()
{
    constexpr auto portsMissing =
        "The 'midi2AddProxy' and 'midi2SetPorts' commands require name, input, output parameters.";
    constexpr auto enableMissing = "The 'midi2Enable/Disable' parameter requires a device parameter.";
    constexpr auto exchangeMissing =
        "The 'midi2EnablePropertyExchange/DisablePropertyExchange' parameter requires a "
        "device parameter.";
    constexpr auto deviceMissing = "The '%s' parameter requires a device parameter";
    const auto translate = [this] (const char* context, void (MIDI2Device::*set) (bool), bool on)
    {
        return [=, this] (const Values& values)
        { change (values[0], context, [=] (MIDI2Device& device) { (device.*set) (on); }); };
    };
    constexpr auto availableContext = "MIDI 2.0 device enable/disable translation",
                   forcedContext = "MIDI 2.0 device force/unforce translation";

    return {
        { "midi2Start", 0, "",
          [this] (const Values&)
          {
              if (KsMasterBase::phase() >= KsMasterBase::running)
                  factory.startDevices();
              else
                  factory.requestStart();
          } },
        { "midi2Stop", 0, "", [this] (const Values&) { factory.stopDevices(); } },
        { "midi2Remove", 1, "The 'midi2Remove' parameter requires a device parameter.",
          [this] (const Values& values)
          {
              if (auto* device = factory.findDevice (values[0], "remove MIDI 2.0 device"))
                  factory.removeDevice (*device);
          } },
        { "midi2AddProxy", 3, portsMissing, [this] (const Values& values) { addProxy (values); } },
        { "midi2SetPorts", 3, portsMissing, [this] (const Values& values) { setPorts (values); } },
        { "midi2SetName", 2, "The 'midi2SetName' parameter requires two parameters.",
          [this] (const Values& values)
          {
              change (values[0].trim(), "rename MIDI 2.0 device",
                      [&] (MIDI2Device& device) { device.setName (values[1].trim()); });
          } },
        { "midi2SetCiIds", 5,
          "The 'midi2SetCiIds' parameter requires name, mfg, family, model, version parameters.",
          [this] (const Values& values) { setIds (values); } },
        { "midi2Enable", 1, enableMissing, [this] (const Values& values) { enable (values[0]); } },
        { "midi2Disable", 1, enableMissing,
          [this] (const Values& values)
          {
              change (values[0], "enable/disable MIDI 2.0 device",
                      [] (MIDI2Device& device) { device.setEnabled (false); });
          } },
        { "midi2EnablePropertyExchange", 1, exchangeMissing,
          [this] (const Values& values) { setPropertyExchange (values[0], true); } },
        { "midi2DisablePropertyExchange", 1, exchangeMissing,
          [this] (const Values& values) { setPropertyExchange (values[0], false); } },
        { "midi2SetType", 2, "The 'midi2SetType' parameter requires a device and a type parameter",
          [this] (const Values& values) { setType (values); } },
        { "midi2SetProperties", 2,
          "The 'midi2SetProperties' parameter requires a device and a file name parameter",
          [this] (const Values& values) { setPropertiesFile (values); } },
        { "midi2SetDeviceInfo", 6,
          "The 'midi2SetDeviceInfo' parameter requires name, mfg, family, model, version, and serial number "
          "parameters.",
          [this] (const Values& values) { setDeviceInfo (values); } },
        { "midi2MasterEnableUMP", 0, "", [this] (const Values&) { factory.setUmpEnabled (true); } },
        { "midi2MasterDisableUMP", 0, "", [this] (const Values&) { factory.setUmpEnabled (false); } },
        { "midi2EnableTranslation", 1, deviceMissing,
          translate (availableContext, &MIDI2Device::setTranslationAvailable, true) },
        { "midi2DisableTranslation", 1, deviceMissing,
          translate (availableContext, &MIDI2Device::setTranslationAvailable, false) },
        { "midi2ForceTranslation", 1, deviceMissing,
          translate (forcedContext, &MIDI2Device::setTranslationForced, true) },
        { "midi2UnforceTranslation", 1, deviceMissing,
          translate (forcedContext, &MIDI2Device::setTranslationForced, false) },
    };
}

// A port has one device that is on: the new one waits when another has its port.
void Commands::addProxy (const Values& values)
{
    if (factory.findDevice (values[0]) != nullptr)
        return report ("cannot add the given MIDI 2.0 proxy: already exists.");
    auto& device = factory.addDevice (values[0], values[1], values[2]);
    if (factory.findDeviceUsingPort (device, true) != nullptr)
        return device.setEnabled (false);
    if (factory.findDeviceUsingPort (device, false) == nullptr)
        return;
    report ("cannot add the given MIDI 2.0 proxy: output MIDI device already in use by a MIDI 2.0 device.");
    device.setEnabled (false);
}

void Commands::setPorts (const Values& values)
{
    auto* const device = factory.findDevice (values[0]);
    if (device == nullptr)
        report ("cannot edit the given MIDI 2.0 device: does not exist.");
    else if (device->setPorts (values[1], values[2]))
        factory.markChanged();
}

void Commands::enable (const BString& name)
{
    auto* const device = factory.findDevice (name, "enable/disable MIDI 2.0 device");
    if (device == nullptr)
        return;
    device->setEnabled (false); // So it starts anew.
    for (const bool isInput : { true, false })
        while (auto* other = factory.findDeviceUsingPort (*device, isInput))
            other->setEnabled (false);
    device->setEnabled (true);
}

void Commands::setIds (const Values& values)
{
    const auto number = [&] (size_t place)
    {
        int result = 0;
        return BString (values[place].trim()).scanInt (&result) == values[place].trim().length()
                   ? static_cast<uint32_t> (result)
                   : 0u;
    };
    const bool isThere = change (values[0], "set CI Identifiers",
                                 [&] (MIDI2Device& device)
                                 {
                                     auto identity = device.info.getIdentity();
                                     identity.manufacturer = number (1);
                                     identity.family = static_cast<uint16_t> (number (2));
                                     identity.model = static_cast<uint16_t> (number (3));
                                     identity.version = number (4);
                                     device.info.setIdentity (identity);
                                     device.restartDiscovery();
                                 });
    if (! isThere)
        report ("cannot set IDs of the given MIDI 2.0 device: does not exist.");
}

void Commands::setPropertyExchange (const BString& name, bool on)
{
    change (name, "enable/disable MIDI 2.0 Property Exchange",
            [&] (MIDI2Device& device)
            {
                auto& handler = device.getPropertyExchange();
                handler.categoryMode =
                    on ? MIDICIHandlerBase::whenStartedAndHasData : MIDICIHandlerBase::manual;
                handler.updateCategory();
                if (! on)
                {
                    auto identity = device.info.getIdentity();
                    identity.category &= static_cast<uint8_t> (~CIIdentity::propertyExchange);
                    device.info.setIdentity (identity);
                }
                device.restartDiscovery();
            });
}

void Commands::setType (const Values& values)
{
    change (values[0], "MIDI 2.0 device set type",
            [&] (MIDI2Device& device)
            {
                const auto type = MIDI2Device::typeFromName (values[1]);
                if (type == MIDI2Device::unknownType)
                    report ("The MIDI 2.0 device type does not exist.");
                else
                    device.setType (type);
            });
}

void Commands::setPropertiesFile (const Values& values)
{
    const auto path = values[1].trim();
    change (values[0], "MIDI 2.0 device set properties file",
            [&] (MIDI2Device& device)
            {
                const bool isOffered =
                    (device.info.getIdentity().category & CIIdentity::propertyExchange) != 0;
                if (isOffered && ! path.isEmpty() && ! Tarv::fileExists (path))
                    report ("The properties filename does not exist.");
                else
                    device.setPropertiesFile (path);
            });
}

void Commands::setDeviceInfo (const Values& values)
{
    const bool isThere = change (
        values[0].trim(), "set Device Info fields",
        [&] (MIDI2Device& device)
        {
            const MIDICIPropertyExchangeData::Batch batch (device.info.properties);
            size_t place = 1;
            for (const char* member : { "manufacturer", "family", "model", "version", "serialNumber" })
                device.info.properties.setDeviceInfoText (member, values[place++].trim());
            device.restartDiscovery();
        });
    if (! isThere)
        report ("cannot set DeviceInfo of the given MIDI 2.0 device: does not exist.");
}

} // namespace

void runMIDI2Commands (MIDI2Factory& factory, Tarv::BStringList& arguments)
{
    static constexpr auto isCommand = [] (const BString& argument, const BString& word)
    {
        const char first = argument.isEmpty() ? '\0' : argument.c_str()[0];
        return (first == '-' || first == '/') && argument.substring (1).equals (word, true);
    };

    const Tarv::ChangeNotice::Batch batch (factory.changes);
    Commands commands (factory);
    const auto table = commands.makeTable();
    auto& list = arguments.list;
    for (int i = 0; i < list.size();)
    {
        const auto typed = list[i];
        const auto row = std::find_if (table.begin(), table.end(),
                                       [&] (const Row& each) { return isCommand (typed, each.word); });
        if (row == table.end())
        {
            ++i;
            continue;
        }
        list.removeAt (i);
        Values values;
        while (values.size() < row->valueCount && i < list.size())
        {
            values.push_back (list[i]);
            list.removeAt (i);
        }
        if (values.size() == row->valueCount)
            row->run (values);
        else
            report (BString::format (row->missing, typed.c_str()));
    }
}

} // namespace Tr
