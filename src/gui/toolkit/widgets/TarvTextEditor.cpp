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
        setIndents (getLeftIndent(), 0); // otherwise the middle is too low by the upper indent
        setJustification (getJustificationType().getOnlyHorizontalFlags()
                          | juce::Justification::verticallyCentred);
    }
    juce::TextEditor::resized();
}

void TarvTextEditor::showText (const juce::String& text)
{
    setText (text, false);
    setCaretPosition (0); // shows the beginning of a long text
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

// The editor in which the user typed last. Null if the focus has moved to another part of its window.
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

// If the user comes back from another program or from the menu, the selection stays as it was. JUCE may
// select everything.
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

// Checks the focus here, because JUCE calls onFocusLost later, when another component may have the focus.
void TarvTextEditor::focusLost (FocusChangeType cause)
{
    isInterrupted = getCurrentlyFocusedComponent() == nullptr;
    if (! isInterrupted && lastEditor == this)
        lastEditor = nullptr;
    juce::TextEditor::focusLost (cause);
}

// Takes the focus back. The menu's window got it when the mouse was pressed, and no component has it after
// the menu has closed.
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
    escapePressed(); // calls the listeners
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
    // The colour isn't set as the editor's own one. Otherwise the next change of the look would find this
    // colour again.
    applyColourToAllText (findColour (textColourId, true), false);
    juce::TextEditor::lookAndFeelChanged();
}

void TarvTextEditor::enablementChanged()
{
    setMouseCursor (isEnabled() ? juce::MouseCursor::IBeamCursor : juce::MouseCursor::ParentCursor);
    juce::TextEditor::enablementChanged();
}
