#pragma once

#include "foundation/BString.h"
#include "gui/toolkit/panels/TarvComponentWithSeparator.h"

#include <optional>

// A bar whose dragging changes the size of a section beside it. The settings keep the size.
class ResizeGrip : public TarvComponentWithSeparator
{
public:
    // Which size of the section changes, and which of its edges stays where it is.
    enum Orientation
    {
        widthFromRight,
        widthFromLeft,
        heightFromBottom,
        heightFromTop
    };

    struct Options
    {
        Orientation orientation = heightFromBottom;
        int minSize = 100;
        int maxSize = 100000;
        bool showLine = true;
        bool collapsible = false; // A click collapses or expands the section, and so does dragging it small.
        int collapsedSize = 10;

        // Where size and state are kept: keyPrefix + "Size" and "Hidden". Without a section nowhere.
        Tarv::BString settingsSection{};
        Tarv::BString keyPrefix{};
    };

    ResizeGrip (juce::Component& section, const Options& gripOptions);

    const Options& getOptions() const { return options; }

    // A collapsible section that is as small as when it is collapsed counts as that.
    void setOptions (const Options& newOptions);

    // As it was when the settings were stored, else as it was at the first call.
    void loadState();

    void collapse();
    void expand();

    bool isCollapsed() const { return collapsed; }

    // What the section is to have again when it had to be smaller for a while.
    int getWantedSize() const;

    void paint (juce::Graphics& g) override;
    void mouseEnter (const juce::MouseEvent& event) override;
    void mouseExit (const juce::MouseEvent& event) override;
    void mouseDown (const juce::MouseEvent& event) override;
    void mouseDrag (const juce::MouseEvent& event) override;
    void mouseUp (const juce::MouseEvent& event) override;

private:
    bool changesWidth() const;
    int getTargetSize() const;
    void setTargetSize (int size);
    void saveState();

    struct State
    {
        int size;
        bool isCollapsed;
    };

    const SafePointer<juce::Component> target;
    std::optional<State> first; // before any settings
    Options options;
    int expandedSize = 0;
    int dragStartSize = 0;
    bool collapsed = false;
    bool dragging = false;
    bool hovered = false;
};
