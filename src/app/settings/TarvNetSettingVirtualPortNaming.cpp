#include "app/settings/TarvNetSettingVirtualPortNaming.h"

#include "foundation/ApplicationSettings.h"
#include "foundation/juce/JuceText.h"

static constexpr const char* network = "MIDI.network";
static constexpr const char* naming = "MIDI.virtual";
static constexpr const char* prefixKey = "NetPortPrefix";
static constexpr const char* suffixKey = "NetPortSuffix";

static constexpr const char* description =
    "Connected Tarv Network devices correspond to a virtual MIDI port on this computer. By default, the "
    "virtual port name is the same as the remote device/computer.\n\n"
    "Here, you can define a prefix and a suffix for the virtual port. If you set a prefix, all virtual port "
    "names begin with this text. The same applies to the suffix, which is appended to the virtual port "
    "names. This can be useful to quickly see which ports correspond to remote devices or computers. To not "
    "use a prefix or suffix, leave it empty.\n\n"
    "Note: when you change the prefix or suffix, current connections are not affected. Only new connections "
    "will use the new prefix and suffix.";

TarvNetSettingVirtualPortNaming::TarvNetSettingVirtualPortNaming() :
    ScrollableSubWindowContentPanel ("Virtual MIDI Port Settings"),
    keepDisconnectedRow ("Keep virtual MIDI ports after disconnect", network, "KeepDisconnectedVMIDIPorts",
                         false),
    keepPendingRow ("Keep virtual MIDI ports for pending devices*", network, "KeepPendingVMIDIPorts", true),
    recommendedLabel ({}, "* recommended"),
    prefixLabel ({}, "Virtual Port Prefix:"),
    suffixLabel ({}, "Virtual Port Suffix:"),
    legacySuffixRow ("[Legacy] Append '- Net' to TarvBox virtual MIDI ports", network,
                     "LegacyTarvBoxSuffixNet", false)
{
    setComponentID ("602");
    noTopBarAccessory = true;
    for (auto* row : { &keepDisconnectedRow, &keepPendingRow, &legacySuffixRow })
        row->labelIndent = 0;
    for (auto* label : { &recommendedLabel, &prefixLabel, &suffixLabel })
        label->setBorderSize ({});
    recommendedLabel.setFont (recommendedLabel.getFont().withHeight (12.0f));
    descriptionText.setText (description, false);
    for (auto* child : std::initializer_list<juce::Component*>{
             &keepDisconnectedRow, &keepPendingRow, &recommendedLabel, &prefixLabel, &prefixEditor,
             &suffixLabel, &suffixEditor, &descriptionText, &legacySeparator, &legacySuffixRow })
        addAndMakeVisible (child);

    auto* settings = Tarv::ApplicationSettings::getInstance();
    prefixEditor.setText (Tarv::toJuce (settings->getString (naming, prefixKey)), false);
    suffixEditor.setText (Tarv::toJuce (settings->getString (naming, suffixKey)), false);
}

// Stores the prefix and the suffix as they were typed, including blanks.
TarvNetSettingVirtualPortNaming::~TarvNetSettingVirtualPortNaming()
{
    if (auto* settings = Tarv::ApplicationSettings::getExisting())
    {
        settings->getSection (naming)->setString (prefixKey, Tarv::fromJuce (prefixEditor.getText()));
        settings->getSection (naming)->setString (suffixKey, Tarv::fromJuce (suffixEditor.getText()));
    }
}

void TarvNetSettingVirtualPortNaming::layoutContent()
{
    const auto place = [column = getColumn (380)] (juce::Component& child, int y, int height = 24)
    { child.setBounds (column.getStart(), y, column.getLength(), height); };

    place (keepDisconnectedRow, 10);
    place (keepPendingRow, 39);
    place (recommendedLabel, 63);
    place (prefixLabel, 97);
    place (prefixEditor, 121);
    place (suffixLabel, 150);
    place (suffixEditor, 174);
    place (descriptionText, 203, 100);
    descriptionText.fitHeight();
    const int bottom = 87 + descriptionText.getHeight();
    place (legacySeparator, bottom + 128, 1);
    place (legacySuffixRow, bottom + 138);
    setSize (getWidth(), bottom + 172);
}
