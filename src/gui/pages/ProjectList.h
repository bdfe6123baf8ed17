#pragma once

#include "foundation/BString.h"
#include "foundation/BStringList.h"

#include <vector>

// The project files that the page of projects lists: those that the user added, whose paths are stored, and
// those found in the search folders.
namespace ProjectList
{

struct Project
{
    Tarv::BString path;
    bool isStored = false; // The user added it, and can take it off the list.

    bool operator== (const Project&) const = default;
};

// Where a stored path leads now.
enum class Place
{
    file,
    nothing,
    unknown // Its folder isn't there either: its drive may not be connected.
};

struct StoredPath
{
    Tarv::BString path;
    Place place = Place::file;
};

struct Contents
{
    std::vector<Project> projects; // by name, each path once
    Tarv::BStringList stored;      // what is to be stored from now on
};

Contents arrange (const std::vector<StoredPath>& stored, const std::vector<Tarv::BString>& found);

bool isProjectFile (const Tarv::BString& path);

// By the name without folder and extension, ignoring case.
bool isBefore (const Tarv::BString& pathA, const Tarv::BString& pathB);

// For files that were added, of which some are missing or folders. Empty when there is none.
Tarv::BString textForRefused (const std::vector<Tarv::BString>& refused, size_t all);

} // namespace ProjectList
