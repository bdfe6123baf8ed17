#include "gui/pages/PortOrder.h"

#include <algorithm>

namespace PortOrder
{

int compareNames (const Tarv::BString& a, const Tarv::BString& b)
{
    return a.equals (b, true) ? 0 : a.compareNatural (b, true);
}

static bool isShown (const PortFacts& port, int flags)
{
    return port.isValid() && ! port.hasFlag (Tr::MIDIAlias::internal)
           && (flags & (port.isInput() ? showInputs : showOutputs)) != 0
           && (flags & (port.isPort() ? showPorts : showAliases)) != 0;
}

static bool isBefore (const PortFacts& a, const PortFacts& b, int flags)
{
    const bool sortsDirections = (flags & (sortInputsFirst | sortOutputsFirst)) != 0;
    const bool inputsFirst = (flags & sortInputsFirst) != 0;
    if (sortsDirections && a.isInput() != b.isInput())
        return a.isInput() == inputsFirst;

    const int order = compareNames (a.name, b.name);
    return order != 0 ? order < 0 : ! a.isInput() && b.isInput();
}

std::vector<PortFacts> list (std::vector<PortFacts> all, int flags,
                             const std::function<bool (const PortFacts&)>& accepts,
                             const std::vector<Tr::MIDIAlias*>& pinned)
{
    std::erase_if (all,
                   [&] (const PortFacts& port)
                   {
                       if (std::find (pinned.begin(), pinned.end(), port.alias) != pinned.end())
                           return false;
                       return ! isShown (port, flags) || (accepts != nullptr && ! accepts (port));
                   });
    std::stable_sort (all.begin(), all.end(),
                      [=] (const PortFacts& a, const PortFacts& b) { return isBefore (a, b, flags); });
    return all;
}

} // namespace PortOrder
