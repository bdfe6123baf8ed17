#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// A row of a settings page. Its name and a second text are on the left, an editor is on the right. The editor
// must be the first child. A hidden row leaves no gap. The juce::PropertyPanel owns its rows. Listeners
// distinguish them by `rowId`.
class TarvPropertyComponentBase : public juce::PropertyComponent
{
public:
    enum Separator
    {
        noSeparator,
        thinSeparator,
        thickSeparator
    };

    // The name may be empty.
    TarvPropertyComponentBase (int height, int id, const juce::String& name);

    const int rowId;

    void setValueText (const juce::String& text);

    const juce::String& getValueText() const { return valueText; }

    // Set these before the row is shown.
    Separator separatorStyle = noSeparator; // at the lower edge
    bool editorFirst = false;               // whether the editor is on the left, before the name
    bool boldLabel = false;
    bool valueBesideName = false; // false: the value is below the name
    int labelIndent = -1;         // in pixels; -1: 10, or less in a narrow row

    void refresh() override {}

    void paint (juce::Graphics& g) override;
    void resized() override;
    void visibilityChanged() override;
    void enablementChanged() override;
    void mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel) override;

protected:
    virtual void paintRowBackground (juce::Graphics& g, int width, int height);
    virtual void paintRowLabel (juce::Graphics& g, int width, int height);

    int getIndent() const;

    // Returns the width of the first child, or 0 if that is hidden.
    int getEditorWidth() const;

    int reservedRight = 0; // kept free between name and editor

private:
    void paintNameAndValue (juce::Graphics& g, juce::Rectangle<int> area, int height);

    juce::String valueText;
    int savedHeight = 0; // the height that a hidden row gets back when it is shown
};

// Use this for rows whose name changes.
void setNameAndRepaint (juce::Component& row, const juce::String& name);
