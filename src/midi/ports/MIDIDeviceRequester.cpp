#include "midi/ports/MIDIDeviceRequester.h"

#include "midi/routing/MIDIAliasManager.h"

namespace Tr
{

MIDIDeviceRequester::~MIDIDeviceRequester()
{
    auto* aliases = MIDIAliasManager::getExisting();
    if (aliases == nullptr)
        return;

    aliases->beginUpdate();
    for (int i = 0; auto* alias = aliases->getAlias (i); ++i)
    {
        alias->removeRequester (this);
        alias->removePassiveRequester (this);
    }
    aliases->endUpdate();
}

} // namespace Tr
