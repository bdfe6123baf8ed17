#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// A row of a settings page: its name and a second text on the left, an editor on the right. The editor is the
// first child. A hidden row leaves no gap. Rows belong to the juce::PropertyPanel that they are added to;
// listeners tell them apart by `rowId`.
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
    bool editorFirst = false;               // The editor stands on the left, before the label.
    bool boldLabel = false;
    bool valueBesideName = false; // Else below it.
    int labelIndent = -1;         // -1: 10 pixels, less in a narrow row.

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

    // The width of the first child, while it is visible.
    int getEditorWidth() const;

    int reservedRight = 0; // Kept free between label and editor.

private:
    void paintNameAndValue (juce::Graphics& g, juce::Rectangle<int> area, int height);

    juce::String valueText;
    int savedHeight = 0; // While the row is hidden.
};

// For rows whose label changes.
void setNameAndRepaint (juce::Component& row, const juce::String& name);
