#pragma once

#include "gui/pages/ProjectList.h"

#include <memory>

// Looks where the project files are. Each folder has a thread of its own: a network drive may not answer, and
// holds up nothing but itself.
class ProjectSearch
{
public:
    // Those that the user added. Others are looked for in the search folders.
    explicit ProjectSearch (const Tarv::BStringList& stored);
    ~ProjectSearch();

    // What is known by now. What isn't counts as away.
    ProjectList::Contents getContents() const;
    bool isComplete() const;

    const Tarv::BStringList stored;

private:
    struct Answers;

    const std::shared_ptr<Answers> answers; // shared with the threads, which may hang for ever
};
