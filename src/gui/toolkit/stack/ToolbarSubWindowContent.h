#pragma once

#include "gui/toolkit/panels/SubWindowContentPanel.h"
#include "gui/toolkit/stack/SubWindowContent.h"
#include "gui/toolkit/stack/TopBarPanel.h"

// A page with a top bar above its content. It closes when the content is hidden or deleted.
class ToolbarSubWindowContent : public SubWindowContent,
                                public TopBarPanel::Listener,
                                protected juce::ComponentListener
{
public:
    // An empty title is replaced by the name of the content. A SubWindowContentPanel hears of the page.
    explicit ToolbarSubWindowContent (std::unique_ptr<juce::Component> pageContent,
                                      const juce::String& title = {});
    ~ToolbarSubWindowContent() override;

    // Room around the content; pages use 0, 6, 10, 4.
    void setContentInsets (juce::BorderSize<int> insets);

    // A narrower content stands in the middle; 0 is no limit.
    void setMaximumContentWidth (int width);

    // Null until the first layout.
    TopBarPanel* getTopBar() const { return topBar; }

    // Makes it now if it is missing.
    TopBarPanel* ensureTopBar();

    // Null when it was deleted.
    juce::Component* getContent() const { return content; }

    // What "Back" does; a page may close itself otherwise.
    bool backClosesWindow = true;

    void subWindowShown() override;
    void subWindowSettled() override;
    void rootWindowControllerChanged() override;
    void topBarHeightChanged (TopBarPanel* bar) override;
    void topBarButtonClicked (int index, juce::Button* button) override;

protected:
    // Runs once, on the first layout at the latest. The content is visible from then on.
    virtual void createTopBar();

    void layoutContent() override;
    void componentVisibilityChanged (juce::Component& component) override;
    void componentBeingDeleted (juce::Component& component) override;

    // Closes the page, whose picture slides out without this part: it can't paint itself any more.
    void closeWithout (juce::Component& deletedPart);

private:
    TopBarPanel* topBar = nullptr;
    juce::Component* content;
    SubWindowContentPanel* contentPanel; // The content, when it is one.
    juce::BorderSize<int> contentInsets;
    int maximumContentWidth = 0;
    bool topBarCreated = false;
};
