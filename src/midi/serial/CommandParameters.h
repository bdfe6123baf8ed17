#pragma once

#include "foundation/BStringList.h"

#include <optional>
#include <vector>

namespace Tr
{

// Removes the command at this place of a command line, and so many parameters behind it. With fewer there it
// removes only the command, and the result is empty.
inline std::optional<std::vector<Tarv::BString>> takeParameters (Tarv::BStringList& arguments, int place,
                                                                 int count)
{
    auto& list = arguments.list;
    list.removeAt (place);
    if (list.size() < place + count)
        return {};
    std::vector<Tarv::BString> parameters (list.begin() + place, list.begin() + place + count);
    list.removeAt (place, count);
    return parameters;
}

} // namespace Tr
