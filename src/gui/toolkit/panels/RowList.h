#pragma once

#include <algorithm>
#include <juce_gui_basics/juce_gui_basics.h>
#include <memory>
#include <vector>

// The rows of a list. Each thing that is passed to update(), such as a port or a route, has one row. The row
// of a new thing flashes, and the row of a removed thing fades away. Message thread only.
//
// Row must derive from ComponentWithNewOrDeletedAnimations, and request a new layout of the page in
// rowDeleteFinished(). It also needs these two functions:
//
//     bool shows (const Thing& thing) const;
//     void refresh (const Thing& thing);
template <typename Row>
class RowList
{
public:
    // The rows become children of `rowParent`, but the list owns them.
    explicit RowList (juce::Component& rowParent) : parent (rowParent) {}

    // Updates the rows. makeRow (thing) must return a std::unique_ptr<Row> that already shows the thing.
    // isBefore (row, row) sorts the rows. If `animated` is false, rows appear and disappear at once.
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

    // Deletes the rows that have faded away. Call this at the beginning of a layout.
    void dropGone()
    {
        std::erase_if (rows, [] (const auto& row) { return row->hasGone(); });
    }

    // Places the rows for which `isIncluded` returns true below each other. Returns the lower edge of the
    // last one.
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

    // Returns the first row for which `condition` returns true, or null. Rows that fade away are ignored.
    template <typename Condition>
    Row* find (Condition&& condition) const
    {
        const auto found =
            std::find_if (rows.begin(), rows.end(),
                          [&] (const auto& row) { return ! row->isDeleted() && condition (*row); });
        return found == rows.end() ? nullptr : found->get();
    }

    // Returns all rows in their order, also those that fade away.
    const std::vector<std::unique_ptr<Row>>& getRows() const { return rows; }

private:
    juce::Component& parent;
    std::vector<std::unique_ptr<Row>> rows;
};
