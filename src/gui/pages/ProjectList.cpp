#include "gui/pages/ProjectList.h"

#include "foundation/Paths.h"

#include <algorithm>

namespace ProjectList
{

bool isProjectFile (const Tarv::BString& path)
{
    const auto extension = Tarv::fileExtension (path);
    return extension.equals (".tksp", true) || extension.equals (".tkse", true);
}

bool isBefore (const Tarv::BString& pathA, const Tarv::BString& pathB)
{
    return Tarv::BStringList::compareIgnoreCase (Tarv::fileBaseName (pathA), Tarv::fileBaseName (pathB)) < 0;
}

Contents arrange (const std::vector<StoredPath>& stored, const std::vector<Tarv::BString>& found)
{
    Contents contents;
    const auto add = [&] (const Tarv::BString& path, bool isStored)
    {
        const auto isSame = [&] (const Project& project) { return project.path == path; };
        if (std::none_of (contents.projects.begin(), contents.projects.end(), isSame))
            contents.projects.push_back ({ path, isStored });
    };
    for (const auto& file : stored)
        if (file.place == Place::file)
            add (file.path, true);
    for (const auto& path : found)
        add (path, false);
    std::stable_sort (contents.projects.begin(), contents.projects.end(),
                      [] (const Project& a, const Project& b) { return isBefore (a.path, b.path); });

    for (const auto& project : contents.projects)
        if (project.isStored)
            contents.stored.list.add (project.path);
    for (const auto& file : stored)
        if (file.place == Place::unknown)
            contents.stored.list.add (file.path);
    return contents;
}

Tarv::BString textForRefused (const std::vector<Tarv::BString>& refused, size_t all)
{
    if (refused.empty())
        return {};
    if (all > 1)
        return Tarv::BString::format ("Not found: %d of %d files.", static_cast<int> (refused.size()),
                                      static_cast<int> (all));
    const auto& path = refused.front();
    return Tarv::BString::format ("There is no file \"%s\".",
                                  path.substring (path.lastIndexOfChar ('/') + 1).c_str());
}

} // namespace ProjectList
