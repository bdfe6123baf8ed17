#pragma once

#include "gui/toolkit/panels/TarvComponentWithSeparator.h"

#include <memory>
#include <vector>

// Places components below each other, with a line below each. The next layout uses the same lines again.
class RowStack
{
public:
    explicit RowStack (juce::Component& rowParent) : parent (rowParent) {}

    void begin()
    {
        bottom = 0;
        used = 0;
    }

    // The component may set its own height when it gets its width.
    void add (juce::Component& row, int left = 0)
    {
        row.setBounds (left, bottom, parent.getWidth() - left, row.getHeight());
        if (used == lines.size())
        {
            lines.push_back (
                std::make_unique<TarvComponentWithSeparator> (TarvComponentWithSeparator::middle));
            parent.addChildComponent (*lines.back());
        }
        auto& line = *lines[used++];
        line.setBounds (left, row.getBottom(), parent.getWidth() - left, lineHeight);
        line.setVisible (true);
        bottom = line.getBottom();
    }

    // Returns the lower edge of the last line.
    int end()
    {
        for (auto i = used; i < lines.size(); ++i)
            lines[i]->setVisible (false);
        return bottom;
    }

private:
    static constexpr int lineHeight = 4;

    juce::Component& parent;
    std::vector<std::unique_ptr<TarvComponentWithSeparator>> lines;
    size_t used = 0;
    int bottom = 0;
};
