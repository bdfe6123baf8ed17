#pragma once

#include "foundation/BString.h"
#include "foundation/BStringList.h"

#include <cstdint>
#include <vector>

namespace Tr
{

// Names of virtual ports that this program added or removed a moment ago. The system may still list what is
// gone, and not yet list what is new, so both are remembered for 30 seconds. It takes no lock and knows no
// clock: times are milliseconds.
class RecentPortNames
{
public:
    void added (bool isInput, const Tarv::BString& name, uint32_t now);
    void removed (bool isInput, const Tarv::BString& name, uint32_t now);

    // Adding or removing the port failed.
    void takeBack (bool isInput, const Tarv::BString& name);

    bool wasRemoved (bool isInput, const Tarv::BString& name) const;
    void appendTo (bool isInput, Tarv::BStringList& names) const; // first those removed, then those added

    // True when names were forgotten.
    bool expire (uint32_t now);

private:
    struct Names
    {
        std::vector<Tarv::BString> names[2]; // outputs, inputs
        uint32_t lastChange = 0;

        void remember (bool isInput, const Tarv::BString& name, uint32_t now);
        bool forget (bool isInput, const Tarv::BString& name);
        bool expire (uint32_t now);
    };

    Names gone, fresh;
};

} // namespace Tr
