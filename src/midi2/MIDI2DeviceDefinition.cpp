#include "foundation/BXmlElement.h"
#include "foundation/ErrorMessageCallback.h"
#include "midi/routing/MIDIAliasManager.h"
#include "midi2/MIDI2Device.h"
#include "midi2/MIDI2Factory.h"
#include "midi2/MIDICIPropertyExchangeHandler.h"

#include <iterator>

// The definition of a device in the settings. Default values aren't written.

namespace Tr
{

using Tarv::BString;
using Tarv::BVar;
using Tarv::BXmlElement;

namespace
{

constexpr const char* modeNames[] = { "none", "whenStarted", "whenStartedAndHasData" };
constexpr const char* identityMembers[] = { "manufacturerId", "familyId", "modelId", "versionId" };

uint32_t readNumber (const BXmlElement& element, const char* key)
{
    int number = 0;
    element.getAttribute (key).scanInt (&number, 0, true);
    return static_cast<uint32_t> (number);
}

} // namespace

BString MIDI2Device::typeName (Type type)
{
    return type == myself ? "Myself" : type == proxy ? "Proxy" : "";
}

MIDI2Device::Type MIDI2Device::typeFromName (const BString& text)
{
    for (const auto type : { myself, proxy })
        if (text.equals (typeName (type), true))
            return type;
    return unknownType;
}

std::unique_ptr<BXmlElement> MIDI2Device::writeDefinition (const BString& elementName)
{
    auto element = std::make_unique<BXmlElement> (elementName);
    const auto writeFlag = [&] (const char* key, bool value, bool usual)
    {
        if (value != usual)
            element->setBoolAttribute (key, value);
    };
    const auto writeNumber = [&] (const char* key, uint32_t value)
    {
        if (value != 0)
            element->setAttribute (key, BString::format ("%u", value));
    };

    element->setAttribute ("Name", name);
    element->setAttribute ("Type", typeName (type));
    element->setBoolAttribute ("Enabled", enabled);
    if (input != nullptr)
        input->writeDefinition (*element, "Input");
    if (output != nullptr)
        output->writeDefinition (*element, "Output");
    writeFlag ("IsResponder", responder, true);
    writeFlag ("IsInitiator", initiator, false);
    writeFlag ("SendRegularDiscoveryMessage", discoveryTimer.repeat, false);
    writeFlag ("AllMIDIPorts", allPorts, false);
    const auto& identity = info.getIdentity();
    writeNumber (identityMembers[0], identity.manufacturer);
    writeNumber (identityMembers[1], identity.family);
    writeNumber (identityMembers[2], identity.model);
    writeNumber (identityMembers[3], identity.version);
    if (! propertiesFile.isEmpty())
        element->setAttribute ("PropertiesFile", propertiesFile);
    if (type == proxy)
    {
        info.properties.fillDeviceInfoDefaults();
        BVar deviceInfo = info.properties.getProperties().getMember ("DeviceInfo");
        if (deviceInfo.isObject())
        {
            for (const char* member : identityMembers) // they are written as attributes
                deviceInfo.removeAt (deviceInfo.getNames().indexOf (member));
            element->addChildWithText ("DeviceInfo", deviceInfo.toJSON (7));
        }
        if (propertyExchange->categoryMode != MIDICIHandlerBase::manual)
            element->setAttribute ("peAutoCatMode", modeNames[propertyExchange->categoryMode]);
    }
    writeFlag ("TranslationAvailable", translationAvailable, false);
    writeFlag ("TranslationForced", translationForced, false);
    return element;
}

std::unique_ptr<MIDI2Device> MIDI2Device::createFromDefinition (MIDI2Factory& factory, int64_t numberOfDevice,
                                                                const BXmlElement& element)
{
    const auto type = typeFromName (element.getAttribute ("Type"));
    const auto name = element.getAttribute ("Name");
    if (type == unknownType || name.isEmpty())
        return nullptr;
    const auto readPort = [&] (const char* child) -> MIDIAlias*
    {
        const auto* const definition = element.findChild (child);
        return definition == nullptr ? nullptr
                                     : MIDIAliasManager::instance()->addFromDefinition (*definition);
    };

    // The device is disabled until it has all its settings.
    auto device = std::make_unique<MIDI2Device> (factory, numberOfDevice, name, readPort ("Input"),
                                                 readPort ("Output"));
    device->enabled = false;
    device->setType (type);
    device->setResponder (element.getBoolAttribute ("IsResponder", true));
    device->setInitiator (element.getBoolAttribute ("IsInitiator", false));
    device->setRegularDiscovery (element.getBoolAttribute ("SendRegularDiscoveryMessage", false));
    device->setAllPorts (element.getBoolAttribute ("AllMIDIPorts", false));
    device->setPropertiesFile (element.getAttribute ("PropertiesFile"));
    if (const auto text = element.getChildText ("DeviceInfo"); ! text.isEmpty())
        device->info.properties.setProperty ("DeviceInfo", BVar::fromJSON (text));

    auto identity = device->info.getIdentity();
    identity.manufacturer = readNumber (element, identityMembers[0]);
    identity.family = static_cast<uint16_t> (readNumber (element, identityMembers[1]));
    identity.model = static_cast<uint16_t> (readNumber (element, identityMembers[2]));
    const auto version = readNumber (element, identityMembers[3]);
    identity.version = version & 0x7F7F7F7F;
    if (identity.version != version)
        Tarv::logWarning ("cannot set version to 0x%0X. Masked to 0x%0X.", version, identity.version);
    device->info.setIdentity (identity);

    auto& handler = *device->propertyExchange;
    for (int mode = 0; mode < static_cast<int> (std::size (modeNames)); ++mode)
        if (element.getAttribute ("peAutoCatMode").equals (modeNames[mode], true))
            handler.categoryMode = static_cast<MIDICIHandlerBase::CategoryMode> (mode);
    handler.updateCategory();
    device->setTranslationAvailable (element.getBoolAttribute ("TranslationAvailable", false));
    device->setTranslationForced (element.getBoolAttribute ("TranslationForced", false));
    device->setEnabled (element.getBoolAttribute ("Enabled", true));
    return device;
}

} // namespace Tr
