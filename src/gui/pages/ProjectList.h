#pragma once

#include "foundation/BString.h"
#include "foundation/BStringList.h"

#include <vector>

// Decides which project files the page of projects lists. These are the files that the user has added, and
// those found in the search folders. Only the paths of added files are stored.
namespace ProjectList
{

struct Project
{
    Tarv::BString path;
    bool isStored = false; // whether the user has added it, and can remove it from the list

    bool operator== (const Project&) const = default;
};

// What is found at a stored path.
enum class Place
{
    file,
    nothing,
    unknown // the folder is missing or empty too, perhaps because its drive isn't connected
};

struct StoredPath
{
    Tarv::BString path;
    Place place = Place::file;
};

struct Contents
{
    std::vector<Project> projects; // sorted by name, each path once
    Tarv::BStringList stored;      // the paths to store from now on
};

Contents arrange (const std::vector<StoredPath>& stored, const std::vector<Tarv::BString>& found);

bool isProjectFile (const Tarv::BString& path);

// Compares the file names without extension, ignoring case.
bool isBefore (const Tarv::BString& pathA, const Tarv::BString& pathB);

// Returns the error message after the user has tried to add `all` files. `refused` are those that don't exist
// or are folders. If there are none, the message is empty.
Tarv::BString textForRefused (const std::vector<Tarv::BString>& refused, size_t all);

} // namespace ProjectList
