#pragma once

#include "gui/toolkit/rows/TarvPropertyComponentBaseFullWidth.h"
#include "gui/toolkit/widgets/ToolkitButton.h"

// A row with a link that opens in the browser.
class TarvLinkPropertyComponent : public TarvPropertyComponentBaseFullWidth
{
public:
    // If `text` is empty, the row shows the address.
    explicit TarvLinkPropertyComponent (const juce::URL& url, const juce::String& text = {});

private:
    // Opens the address without a shell. JUCE would use a shell, which would execute commands in the address.
    struct Link : ToolkitButton<juce::HyperlinkButton>
    {
        using ToolkitButton::ToolkitButton;
        void clicked() override;
        void paintButton (juce::Graphics& g, bool highlighted, bool down) override;
    };

    Link link;
};
