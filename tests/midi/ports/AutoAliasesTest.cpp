#include "midi/ports/ManagerFixture.h"

using namespace Tr;
using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

class AutoAliasesTest : public ManagerFixture
{
protected:
    AutoAliasesTest()
    {
        manager.setStopped (false);
        for (const auto isInput : { true, false })
            for (const auto* name : { "Organ", "Piano" })
                family.plug (isInput, name);
        family.plug (true, "Zither");
        family.setAutoAliasPrefix ("Net");
    }

    // Lists the automatic aliases that have a port: "IN Net 1=Organ".
    std::vector<std::string> list()
    {
        std::vector<std::string> found;
        for (int i = 0; auto* alias = aliases().getAlias (i); ++i)
            if (alias->hasFlag (MIDIAlias::automatic))
                found.emplace_back ((BString (alias->isInput() ? "IN " : "OUT ") + alias->getName() + "="
                                     + alias->getDevice())
                                        .c_str());
        std::sort (found.begin(), found.end());
        return found;
    }

    using BString = Tarv::BString;
};

TEST_F (AutoAliasesTest, NumberTheDevicesOfAFamily)
{
    manager.refreshDeviceList();
    EXPECT_THAT (list(), IsEmpty()); // they are off by default

    family.enableAutoAliases (false);
    manager.refreshDeviceList();
    EXPECT_THAT (list(), ElementsAre ("IN Net 1=Organ", "IN Net 2=Piano", "IN Net 3=Zither",
                                      "OUT Net 1=Organ", "OUT Net 2=Piano"));

    unplug (true, "Organ");
    EXPECT_THAT (list(),
                 ElementsAre ("IN Net 1=Piano", "IN Net 3=Zither", "OUT Net 1=Piano", "OUT Net 2=Organ"));

    family.enableAutoAliases (true);
    manager.refreshDeviceList();
    EXPECT_THAT (list(),
                 ElementsAre ("IN Net 1=Piano", "IN Net 2=Zither", "OUT Net 1=Organ", "OUT Net 2=Piano"));

    family.setAutoAliasPrefix ("Web");
    manager.refreshDeviceList();
    EXPECT_THAT (list(),
                 ElementsAre ("IN Web 1=Piano", "IN Web 2=Zither", "OUT Web 1=Organ", "OUT Web 2=Piano"));

    family.disableAutoAliases();
    manager.refreshDeviceList();
    EXPECT_THAT (list(), IsEmpty());
}

TEST (AutoAliases, KnowTheirNames)
{
    AutoAliases automatic;
    EXPECT_FALSE (automatic.isAutoAliasName (" 1"));
    automatic.prefix = "Net";
    for (const auto* name : { "Net 1", "Net -12" })
        EXPECT_TRUE (automatic.isAutoAliasName (name)) << name;
    for (const auto* name : { "Net", "Net ", "Net -", "Net 1a", "Net1", "My Net 1" })
        EXPECT_FALSE (automatic.isAutoAliasName (name)) << name;
}

} // namespace
