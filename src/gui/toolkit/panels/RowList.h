#pragma once

#include <algorithm>
#include <juce_gui_basics/juce_gui_basics.h>
#include <memory>
#include <vector>

// The rows of a list that follows some things: each thing has one row, a new one flashes, and that of a thing
// that has gone fades away. Message thread only.
//
// Row derives from ComponentWithNewOrDeletedAnimations and tells the page in rowDeleteFinished() to lay
// itself out again. For the things it has two operations:
//
//     bool shows (const Thing& thing) const;
//     void refresh (const Thing& thing);
template <typename Row>
class RowList
{
public:
    // The rows become children of this component, but are the list's own.
    explicit RowList (juce::Component& rowParent) : parent (rowParent) {}

    // Brings the rows up to date. makeRow (thing) gives a std::unique_ptr<Row>, which shows the thing
    // already; isBefore (row, row) sorts them. Without animation rows come and go at once.
    template <typename Things, typename MakeRow, typename IsBefore>
    void update (const Things& things, bool animated, MakeRow&& makeRow, IsBefore&& isBefore)
    {
        std::vector<const Row*> current;
        for (const auto& thing : things)
        {
            Row* row = find ([&] (const Row& candidate) { return candidate.shows (thing); });
            if (row != nullptr)
                row->refresh (thing);
            else
            {
                row = rows.emplace_back (makeRow (thing)).get();
                if (animated)
                    row->startNewAnimation();
                parent.addAndMakeVisible (row);
            }
            current.push_back (row);
        }

        std::sort (current.begin(), current.end());
        const auto hasThing = [&] (const auto& row)
        { return std::binary_search (current.begin(), current.end(), row.get()); };
        if (! animated)
            std::erase_if (rows, [&] (const auto& row) { return ! hasThing (row); });
        for (const auto& row : rows)
            if (! hasThing (row))
                row->startDeleteAnimation();

        std::stable_sort (rows.begin(), rows.end(),
                          [&] (const auto& a, const auto& b) { return isBefore (*a, *b); });
    }

    // Takes out the rows that have faded away: the first step of a layout.
    void dropGone()
    {
        std::erase_if (rows, [] (const auto& row) { return row->hasGone(); });
    }

    // Places the rows that the condition holds for below each other. Returns where the last one ends.
    template <typename Condition>
    int stack (int y, int width, Condition&& isIncluded)
    {
        for (const auto& row : rows)
            if (isIncluded (*row))
            {
                row->setBounds (0, y, width, row->getHeight());
                y += row->getHeight();
            }
        return y;
    }

    int stack (int y, int width)
    {
        return stack (y, width, [] (const Row&) { return true; });
    }

    // The first one that stays and that the condition holds for; null when there is none.
    template <typename Condition>
    Row* find (Condition&& condition) const
    {
        const auto found =
            std::find_if (rows.begin(), rows.end(),
                          [&] (const auto& row) { return ! row->isDeleted() && condition (*row); });
        return found == rows.end() ? nullptr : found->get();
    }

    // All of them in their order, also those that fade.
    const std::vector<std::unique_ptr<Row>>& getRows() const { return rows; }

private:
    juce::Component& parent;
    std::vector<std::unique_ptr<Row>> rows;
};
