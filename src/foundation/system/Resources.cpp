#include "foundation/system/Resources.h"

#include "foundation/Paths.h"

namespace Tarv
{

static ResourceList resources;

void setResources (const ResourceList& list)
{
    resources = list;
}

ResourceData loadResourceData (const BString& fileName)
{
    const auto wanted = fileBaseName (fileName) + fileExtension (fileName);
    for (int i = 0; i < resources.count; ++i)
    {
        if (! wanted.equals (resources.fileNames[i], true))
            continue;

        int size = 0;
        const auto* data = resources.getData (resources.names[i], size);
        return { data, static_cast<uint32_t> (size) };
    }
    return {};
}

} // namespace Tarv
