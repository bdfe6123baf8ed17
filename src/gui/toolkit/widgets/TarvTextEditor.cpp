#include "gui/toolkit/widgets/TarvTextEditor.h"

#include "foundation/ApplicationSettings.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"
#include "platform/keyboard.h"

#include <algorithm>
#include <utility>

TarvTextEditor::TarvTextEditor (const juce::String& name) : juce::TextEditor (name)
{
    TarvLookAndFeel::ensureInstalled();
}

void TarvTextEditor::setFontHeight (float height)
{
    applyFontToAllText (getFont().withHeight (height));
    if (! fontSizeSection.isEmpty())
        if (auto* settings = Tarv::ApplicationSettings::getExisting())
            settings->setInt (fontSizeSection, "FontSize", static_cast<int> (height * 100));
}

void TarvTextEditor::zoom (float factor)
{
    setFontHeight (std::max (4.0f, getFont().getHeight() * factor));
}

void TarvTextEditor::resized()
{
    if (! isMultiLine())
    {
        setIndents (getLeftIndent(), 0); // Else the middle lies that much lower.
        setJustification (getJustificationType().getOnlyHorizontalFlags()
                          | juce::Justification::verticallyCentred);
    }
    juce::TextEditor::resized();
}

void TarvTextEditor::showText (const juce::String& text)
{
    setText (text, false);
    setCaretPosition (0); // Of a long text the beginning is seen.
    textBefore = text;
}

void TarvTextEditor::setOnFinished (std::function<void()> function)
{
    onFinished = std::move (function);
    onReturnKey = onFinished;
    onFocusLost = [this]
    {
        if (! isInterrupted)
            onFinished();
    };
}

// The one in which the user typed last, unless he has gone on to another part of its window.
static juce::Component::SafePointer<TarvTextEditor> lastEditor;

void TarvTextEditor::finishIn (const juce::Component& window)
{
    auto* editor = lastEditor.getComponent();
    if (editor == nullptr || editor->onFinished == nullptr || ! window.isParentOf (editor))
        return;
    lastEditor = nullptr;
    editor->textBefore = editor->getText();
    editor->onFinished();
}

// Whoever comes back from another program, or from the menu, types on where he stopped. JUCE may mark all.
void TarvTextEditor::focusGained (FocusChangeType cause)
{
    const auto marked = getHighlightedRegion();
    lastEditor = this;
    juce::TextEditor::focusGained (cause);
    if (isInterrupted)
        setHighlightedRegion (marked);
    else
        textBefore = getText();
}

// JUCE calls onFocusLost later, when somebody else may have the keyboard.
void TarvTextEditor::focusLost (FocusChangeType cause)
{
    isInterrupted = getCurrentlyFocusedComponent() == nullptr;
    if (! isInterrupted && lastEditor == this)
        lastEditor = nullptr;
    juce::TextEditor::focusLost (cause);
}

// The window of the menu got the keyboard with the press, and then nobody has it.
void TarvTextEditor::performPopupMenuAction (int menuItem)
{
    juce::TextEditor::performPopupMenuAction (menuItem);
    const platform::UserWish wish;
    grabKeyboardFocus();
}

bool TarvTextEditor::bringBackText()
{
    if (isReadOnly() || textBefore == getText())
        return false;
    setText (textBefore);
    escapePressed(); // tells the listeners
    return true;
}

bool TarvTextEditor::keyPressed (const juce::KeyPress& key)
{
    if (key == juce::KeyPress::escapeKey)
        return bringBackText();
    if (key == juce::KeyPress::returnKey)
        textBefore = getText();

    const juce::KeyPress ctrlReturn (juce::KeyPress::returnKey, juce::ModifierKeys::ctrlModifier, 0);
    if (ctrlReturnActsAsReturn && key == ctrlReturn && ! isReadOnly() && isEnabled())
    {
        returnPressed();
        return true;
    }
    return juce::TextEditor::keyPressed (key);
}

void TarvTextEditor::mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel)
{
    if (! zoomable || ! event.mods.isCtrlDown())
        juce::TextEditor::mouseWheelMove (event, wheel);
    else if (wheel.deltaY != 0)
        zoom (wheel.deltaY > 0 ? 1.1f : 0.9f);
}

void TarvTextEditor::mouseMagnify (const juce::MouseEvent& event, float scale)
{
    if (zoomable)
        zoom (scale > 1 ? 1.1f : 0.9f);
    else
        juce::TextEditor::mouseMagnify (event, scale);
}

void TarvTextEditor::lookAndFeelChanged()
{
    // Without making it the editor's own colour, or the next change would find this one again.
    applyColourToAllText (findColour (textColourId, true), false);
    juce::TextEditor::lookAndFeelChanged();
}

void TarvTextEditor::enablementChanged()
{
    setMouseCursor (isEnabled() ? juce::MouseCursor::IBeamCursor : juce::MouseCursor::ParentCursor);
    juce::TextEditor::enablementChanged();
}
