#include "foundation/ApplicationSettings.h"
#include "foundation/BVar.h"
#include "foundation/BXmlParser.h"
#include "midi/ports/ManagerFixture.h"
#include "midi/routing/MIDIAliasManager.h"
#include "support/LogCapture.h"

#include <gmock/gmock.h>
#include <string>
#include <vector>

using namespace Tr;
using Tarv::BString;
using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

constexpr const char* section = "MIDI.alias";

class AliasStorageTest : public ManagerFixture
{
protected:
    static std::vector<std::string> describeAll()
    {
        std::vector<std::string> result;
        for (int i = 0; const auto* alias = aliases().getAlias (i); ++i)
            result.emplace_back (alias->describe().c_str());
        return result;
    }

    // Deletes the managers, as if the program had been restarted.
    static void forgetAliases()
    {
        delete MidiManager::getExisting();
        delete MIDIRouter::getExisting();
        delete MIDIAliasManager::getExisting();
    }
};

TEST_F (AliasStorageTest, SettingsHoldWhatTheUserAssigned)
{
    Tarv::ApplicationSettings file;
    for (int number = 0; number < 5; ++number)
        file.getSection (section)->setString ("Name" + BString::fromInt (number), "old");
    file.getSection (section)->setString ("Device4", "1:old");

    aliases().createAlias ("Keys", "USB MIDI: Keys", MIDIAlias::input);
    aliases().createAlias ("Piano", "piano", MIDIAlias::input); // the port's own alias
    aliases().createAlias ("Unassigned", "", MIDIAlias::output);
    aliases().createAlias ("Quiet", "(none persistent)", MIDIAlias::output);
    aliases().createAlias ("Two\r\n[Lines]", "USB\nSynth", MIDIAlias::output);
    const auto automatic = aliases().createAlias ("Last Input", "USB Keys", MIDIAlias::input);
    aliases().getAlias (automatic)->setFlag (MIDIAlias::automatic, true);
    aliases().saveSettings (file);

    EXPECT_EQ (file.getString (section, "Device0"), "1:USB MIDI: Keys");
    EXPECT_FALSE (file.getSection (section)->has ("Name3"));
    EXPECT_FALSE (file.getSection (section)->has ("Device4"));

    forgetAliases();
    aliases().loadSettings (file);
    EXPECT_THAT (describeAll(),
                 ElementsAre ("MIDIAlias IN  \"Keys\" --> \"USB MIDI: Keys\"", "MIDIAlias OUT \"Quiet\"",
                              "MIDIAlias OUT \"Two  [Lines]\" --> \"USB Synth\""));
    EXPECT_TRUE (aliases().getAlias (1)->hasFlag (MIDIAlias::noPersistentDevice));
}

TEST_F (AliasStorageTest, SettingsHoldNothingOfPortsAndProjects)
{
    Tarv::ApplicationSettings file;
    aliases().createAlias ("Synth", "MPK", MIDIAlias::output);
    out ("Synth")->setOwnPort ("Synth");
    aliases().createAlias ("Lead", "MPK", MIDIAlias::output);
    const auto openProject = []
    {
        for (const auto* name : { "Lead", "Pad", "Bass" })
            out (name)->lendDevice ("Old Synth", "song.tksp");
    };
    openProject();
    aliases().assignDevice (*out ("Pad"), "");
    aliases().saveSettings (file);
    EXPECT_EQ (file.getString (section, "Device0"), "2:MPK");
    EXPECT_EQ (file.getString (section, "Device1"), "2:MPK");
    EXPECT_EQ (file.getString (section, "Name2"), "Pad");
    EXPECT_FALSE (file.getSection (section)->has ("Name3"));

    // The next run opens the project again.
    forgetAliases();
    aliases().loadSettings (file);
    openProject();
    EXPECT_EQ (out ("Lead")->getDevice(), "Old Synth");
    EXPECT_EQ (out ("Pad")->getDevice(), "") << "The user has overruled the project.";

    // Meanwhile, other settings are loaded, which don't contain all aliases.
    file.getSection (section)->setString ("Device0", "2:Piano");
    file.getSection (section)->remove ("Name1");
    aliases().createAlias ("Last Output", "MPK", MIDIAlias::output);
    out ("Last Output")->setFlag (MIDIAlias::automatic, true);
    aliases().loadSettings (file);
    EXPECT_EQ (out ("Lead")->getDevice(), "Old Synth");
    aliases().endLoans();
    out ("Synth")->setOwnPort ({});
    EXPECT_THAT (describeAll(),
                 ElementsAre ("MIDIAlias OUT \"Synth\" --> \"Piano\"", "MIDIAlias OUT \"Lead\"",
                              "MIDIAlias OUT \"Pad\"", "MIDIAlias OUT \"Bass\"",
                              "MIDIAlias OUT \"Last Output\" --> \"MPK\""));
}

TEST_F (AliasStorageTest, SettingsWithoutADirectionAreDropped)
{
    Tarv::ApplicationSettings file;
    const char* const devices[] = { "3:Port", "Port", ":Port", "x:Port", "0:Port", "2:Port" };
    for (int number = 0; const auto* device : devices)
    {
        file.getSection (section)->setString ("Name" + BString::fromInt (number), BString::fromInt (number));
        file.getSection (section)->setString ("Device" + BString::fromInt (number++), device);
    }
    aliases().loadSettings (file);
    EXPECT_THAT (describeAll(), ElementsAre ("MIDIAlias OUT \"5\" --> \"Port\""));
}

// Older versions stored the names of ports without converting them. Now all names are in UTF-8.
TEST_F (AliasStorageTest, SettingsMayBeInLatin1)
{
    Tarv::ApplicationSettings file;
    file.getSection (section)->setString ("Name0", "Fl\xF6te");
    file.getSection (section)->setString ("Device0", "1:Cl\xE9s");
    aliases().loadSettings (file);
    EXPECT_THAT (describeAll(), ElementsAre ("MIDIAlias IN  \"Fl\u00F6te\" --> \"Cl\u00E9s\""));
}

TEST_F (AliasStorageTest, DefinitionsInXmlMergeWithWhatIsThere)
{
    aliases().createAlias ("keys", "Old", MIDIAlias::input);
    const auto read = [] (const char* text)
    {
        Tarv::BXmlParser parser;
        parser.text = text;
        return aliases().addFromDefinition (*parser.parse());
    };

    EXPECT_EQ (read ("<From Name='Keys' Type='IN'/>")->describe(), "MIDIAlias IN  \"Keys\" --> \"Old\"");
    EXPECT_EQ (read ("<From Name='Keys' Type='in' Device='New'/>"), in ("Keys"));
    EXPECT_EQ (in ("Keys")->getDevice(), "New");
    EXPECT_EQ (read ("<From Name='Keys' Type='both'/>"), nullptr);
    EXPECT_EQ (read ("<From Type='in'/>"), nullptr);
    EXPECT_EQ (aliases().count(), 1);

    aliases().assignDevice (*in ("Keys"), "(none persistent)");
    Tarv::BXmlElement root ("Route");
    EXPECT_TRUE (in ("Keys")->writeDefinition (root, "From"));
    EXPECT_FALSE (MIDIAlias ("No", MIDIAlias::invalid).writeDefinition (root, "To"));
    EXPECT_EQ (root.toText(),
               "<Route><From Name=\"Keys\" Type=\"in\" Device=\"(none persistent)\"/></Route>");
    aliases().assignDevice (*in ("Keys"), "New");
    aliases().addFromDefinition (*root.children[0]);
    EXPECT_TRUE (in ("Keys")->hasFlag (MIDIAlias::noPersistentDevice));
}

TEST_F (AliasStorageTest, DefinitionsInJsonMergeWithWhatIsThere)
{
    aliases().createAlias ("Keys", "Old", MIDIAlias::input);
    LogCapture errors;
    const auto read = [&] (const char* text)
    {
        const auto* alias = aliases().addFromJSON (Tarv::BVar::fromJSON (text), &errors);
        return alias == nullptr ? BString ("none") : alias->describe();
    };

    EXPECT_EQ (read (R"({"name":"keys","input":true})"), "MIDIAlias IN  \"keys\" --> \"Old\"");
    EXPECT_EQ (read (R"({"name":"Keys","input":true,"dev":" New "})"), "MIDIAlias IN  \"Keys\" --> \"New\"");
    EXPECT_EQ (read (R"({"name":"Keys","dev":"Synth"})"), "MIDIAlias OUT \"Keys\" --> \"Synth\"");
    EXPECT_EQ (read (R"({"name":"Quiet","dontQuery":true,"dev":"Synth"})"), "MIDIAlias OUT \"Quiet\"");
    EXPECT_THAT (errors.take(), IsEmpty());
    EXPECT_EQ (read (R"({"input":true})"), "none");
    EXPECT_THAT (errors.take(), ElementsAre ("1 invalid MIDI alias definition."));

    Tarv::BVar written;
    EXPECT_TRUE (out ("Keys")->toJSON (written));
    EXPECT_EQ (written.toJSON (7), R"({"name":"Keys","input":false})");
}

TEST_F (AliasStorageTest, ListsOfNames)
{
    struct Case
    {
        const char* text;
        int used;
        const char* names;
    };

    for (const auto& [text, used, names] :
         std::vector<Case>{ { "MIDA00020004Keys0005Synthmore", 25, "Keys, Synth" },
                            { "MIDA00010006A, B C", 18, "\"A, B C\"" },
                            { "MIDA00020004Keys", 16, "Keys" }, // cut off between two names
                            { "MIDA00020004Keys0005Syn", 0, "Keys" },
                            { "MIDA00020004Keys00", 0, "Keys" },
                            { "MIDA0000", 8, "" },
                            { "MIDA00", 0, "" },
                            { "MIDAxxxx0004Keys", 0, "" },
                            { "mida00010004Keys", 0, "" },
                            { "", 0, "" } })
    {
        MIDIAliasList list;
        list.add (in ("Before"));
        EXPECT_EQ (list.readBinary (BString (">") + text, 1, MIDIAlias::output), used) << text;
        EXPECT_EQ (list.joinNames(), names) << text;
    }

    Tarv::BXmlParser parser;
    parser.text = "<Ports><Port>Keys</Port><Other>No</Other><port>Sy<![CDATA[nth]]></port><Port/></Ports>";
    MIDIAliasList list;
    list.readTextList (*parser.parse(), MIDIAlias::output);
    EXPECT_EQ (list.joinNames(), "Keys, Synth");
}

} // namespace
