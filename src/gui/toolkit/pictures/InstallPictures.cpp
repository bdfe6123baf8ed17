#include "gui/toolkit/pictures/InstallPictures.h"

#include "foundation/system/Resources.h"
#include "gui/BuiltInFiles.h"

void installPictures()
{
    Tarv::setResources ({ BuiltInFiles::namedResourceListSize, BuiltInFiles::namedResourceList,
                          BuiltInFiles::originalFilenames, BuiltInFiles::getNamedResource });
}
