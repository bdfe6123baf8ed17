#pragma once

#include "foundation/BString.h"

namespace Tarv
{

// A file that is built into the program. It stays valid until the program ends.
struct ResourceData
{
    const void* data = nullptr; // null if there is no such file
    uint32_t size = 0;
};

// Finds a file by its name with extension. Ignores case, and folders in front of the name. Thread-safe.
ResourceData loadResourceData (const BString& fileName);

// The built-in files, as juce_add_binary_data lists them. The program must call setResources at its start,
// before other threads load resources:
//
//     setResources ({ BinaryData::namedResourceListSize, BinaryData::namedResourceList,
//                     BinaryData::originalFilenames, BinaryData::getNamedResource });
struct ResourceList
{
    int count = 0;
    const char* const* names = nullptr;
    const char* const* fileNames = nullptr;
    const char* (*getData) (const char* name, int& size) = nullptr;
};

void setResources (const ResourceList& list);

} // namespace Tarv
