#pragma once

#include "gui/toolkit/rows/TarvPropertyComponentBaseFullWidth.h"
#include "gui/toolkit/widgets/ToolkitButton.h"

// A link that opens in the browser.
class TarvLinkPropertyComponent : public TarvPropertyComponentBaseFullWidth
{
public:
    // Shows the address when the text is empty.
    explicit TarvLinkPropertyComponent (const juce::URL& url, const juce::String& text = {});

private:
    // JUCE would hand the address to a shell, which runs commands that stand in it.
    struct Link : ToolkitButton<juce::HyperlinkButton>
    {
        using ToolkitButton::ToolkitButton;
        void clicked() override;
        void paintButton (juce::Graphics& g, bool highlighted, bool down) override;
    };

    Link link;
};
