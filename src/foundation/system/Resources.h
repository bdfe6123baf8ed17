#pragma once

#include "foundation/BString.h"

namespace Tarv
{

// A file that is built into the program. It stays valid until the program ends.
struct ResourceData
{
    const void* data = nullptr; // Null when there is no such file.
    uint32_t size = 0;
};

// By its name with extension, ignoring case; folders in front of it don't matter. Any thread.
ResourceData loadResourceData (const BString& fileName);

// The files themselves, as juce_add_binary_data lists them. The program, which holds them, names them at
// its start, before other threads ask:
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
