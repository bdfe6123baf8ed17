#include "foundation/MatchName.h"

#include <algorithm>
#include <utility>

namespace Tarv
{

int matchName (const std::vector<BString>& names, const BString& wanted)
{
    const auto find = [&] (auto&& isMeant)
    {
        const auto first = std::find_if (names.begin(), names.end(), isMeant);
        const bool isOnly =
            first == names.end() || std::find_if (first + 1, names.end(), isMeant) == names.end();
        return std::pair (first == names.end() ? -1 : static_cast<int> (first - names.begin()), isOnly);
    };

    if (const auto [same, only] = find ([&] (const BString& name) { return name == wanted; }); same >= 0)
        return same;
    if (const auto [same, only] = find ([&] (const BString& name) { return name.equals (wanted, true); });
        same >= 0)
        return same;
    if (const auto [longer, only] =
            find ([&] (const BString& name) { return name.startsWith (wanted.c_str(), true); });
        longer >= 0)
        return only ? longer : -1;
    const auto [containing, only] =
        find ([&] (const BString& name) { return name.indexOf (wanted, true) >= 0; });
    return only ? containing : -1;
}

} // namespace Tarv
