#pragma once

#include "gui/toolkit/look/Fonts.h"
#include "gui/toolkit/panels/SolidComponent.h"
#include "gui/toolkit/stack/RootWindowController.h"
#include "gui/toolkit/stack/ToolbarSubWindowContent.h"
#include "support/GuiPictures.h"

#include <cmath>
#include <string>

// A main window in which the pages of a test open.
class PageWindow : public SolidComponent
{
public:
    PageWindow()
    {
        setSize (400, 500);
        addAndMakeVisible (main);
        main.setBounds (getLocalBounds());
        addToDesktop (0);
        setVisible (true);
    }

    template <typename Page>
    Page& open (std::unique_ptr<Page> page)
    {
        auto& opened = *page;
        if constexpr (std::is_base_of_v<SubWindowContent, Page>)
            controller.pushSubWindow (page.release());
        else if constexpr (std::is_base_of_v<ScrollableSubWindowContentPanel, Page>)
            controller.pushScrollablePanel (page.release());
        else
        {
            const auto id = page->getComponentID();
            auto* wrapper = new ToolbarSubWindowContent (std::move (page));
            wrapper->setComponentID (id);
            controller.pushSubWindow (wrapper);
        }
        return opened;
    }

    juce::Button* button (const juce::String& text)
    {
        auto* top = controller.getTopSubWindow();
        return top == nullptr ? nullptr
                              : support::find<juce::Button> (*top,
                                                             [&] (juce::Button& candidate) {
                                                                 return candidate.getButtonText() == text
                                                                        && candidate.isShowing()
                                                                        && candidate.isEnabled();
                                                             });
    }

    // Waits for the button and clicks on it.
    void click (const juce::String& text)
    {
        ASSERT_TRUE (support::runUntil ([&] { return isStill() && button (text) != nullptr; })) << text;
        support::click (*button (text));
    }

    // Types into the component that has the keyboard.
    void type (const std::string& letters)
    {
        for (const char letter : letters)
            getPeer()->handleKeyPress (juce::KeyPress (letter, {}, static_cast<juce::juce_wchar> (letter)));
    }

    // Whether no page slides and nothing fades.
    bool isStill() const { return ! juce::Desktop::getInstance().getAnimator().isAnimating(); }

    bool isOpen (const juce::String& id) const { return controller.isTopSubWindow (id); }

    // Whether the text is neither cut off nor squeezed.
    static bool isWhole (const juce::Label& label)
    {
        const auto font = label.getFont();
        const auto lines = std::floor (static_cast<float> (label.getHeight()) / font.getHeight());
        const auto room = static_cast<float> (label.getWidth()), needed = textWidth (font, label.getText());
        return needed <= room || (label.getMinimumHorizontalScale() >= 1 && needed <= lines * room);
    }

    // Stores pictures of the page at the window's present width, and at the smallest one that a window can
    // have. Set `hasLists` if the page has lists of JUCE, because the rows outside of their visible part
    // would count as faults of the layout.
    void keepPictures (const std::string& name, bool hasLists = false)
    {
        const int usual = getWidth();
        for (const int width : { 320, usual })
        {
            setSize (width, getHeight());
            main.setBounds (getLocalBounds());
            support::runMessages();
            EXPECT_TRUE (support::runUntil ([&] { return isStill(); }));
            if (! hasLists)
            {
                EXPECT_EQ (support::faultsOfLayout (*controller.getTopSubWindow()),
                           std::vector<std::string>{})
                    << name << ' ' << width;
            }
            support::keepPictures (*this, width == usual ? name : name + "-narrow");
        }
    }

    juce::Component main;
    RootWindowController controller{ main };
};
