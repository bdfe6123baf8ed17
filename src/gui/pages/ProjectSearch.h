#pragma once

#include "gui/pages/ProjectList.h"

#include <memory>

// Searches for the project files. Each folder with stored files is checked on a thread of its own, so that a
// network drive that doesn't respond delays only its own files.
class ProjectSearch
{
public:
    // `stored` are the files that the user has added. The search folders are searched for further files.
    explicit ProjectSearch (const Tarv::BStringList& stored);
    ~ProjectSearch();

    // Returns what has been found so far. Stored files that aren't checked yet count as Place::unknown.
    ProjectList::Contents getContents() const;
    bool isComplete() const;

    const Tarv::BStringList stored;

private:
    struct Answers;

    const std::shared_ptr<Answers> answers; // shared with the threads, which may outlive this object
};
