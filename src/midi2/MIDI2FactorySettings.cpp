#include "foundation/ApplicationSettings.h"
#include "foundation/BXmlElement.h"
#include "foundation/BXmlParser.h"
#include "midi2/MIDI2Factory.h"

namespace Tr
{

using Tarv::BXmlElement;

static constexpr auto section = "MIDI2", devicesKey = "Devices", umpKey = "MIDI2_UMP_Enabled";

void MIDI2Factory::loadSettings (Tarv::ApplicationSettings& settings)
{
    const auto* const stored = settings.getSection (section);
    Tarv::BXmlParser parser;
    parser.text = stored->getString (devicesKey);
    if (const auto element = parser.text.isEmpty() ? nullptr : parser.parse())
        readDefinitions (*element);
    setUmpEnabled (stored->getBool (umpKey, false));
}

void MIDI2Factory::saveSettings (Tarv::ApplicationSettings& settings)
{
    auto* const stored = settings.getSection (section);
    if (const auto element = writeDefinitions())
        stored->setString (devicesKey, element->toText());
    else
        stored->remove (devicesKey);
    if (umpEnabled)
        stored->setBool (umpKey, true);
    else
        stored->remove (umpKey);
}

// Returns null if there is nothing to store.
std::unique_ptr<BXmlElement> MIDI2Factory::writeDefinitions()
{
    if (! startRequested && ! running && devices.empty())
        return nullptr;
    auto element = std::make_unique<BXmlElement> (section);
    element->setBoolAttribute ("Enabled", startRequested || running);
    if (isPersistent)
        for (const auto& device : devices)
            if (device->getType() == MIDI2Device::proxy)
                element->addChild (device->writeDefinition ("Device"));
    return element;
}

bool MIDI2Factory::readDefinitions (const BXmlElement& element)
{
    const auto* const definitions =
        element.name.equals (section, true) ? &element : element.findChild (section);
    if (definitions == nullptr)
        return false;
    startRequested = definitions->getBoolAttribute ("Enabled", startRequested || running);
    devices.clear();
    if (isPersistent)
        for (const auto& child : definitions->children)
            if (auto device = MIDI2Device::createFromDefinition (*this, ++lastNumber, *child);
                device != nullptr && device->getType() == MIDI2Device::proxy)
                devices.push_back (std::move (device));
    markChanged();
    return true;
}

} // namespace Tr
