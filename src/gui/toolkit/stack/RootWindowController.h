#pragma once

#include "foundation/BString.h"
#include "foundation/ListenerList.h"

#include <juce_gui_basics/juce_gui_basics.h>
#include <vector>

class ScrollableSubWindowContentPanel;
class SubWindowContent;
class TopBarPanel;

// The stack of pages over the content of the main window, which is called the root. A new page slides in and
// covers everything else. When it closes, the page or root below appears again. The controller owns pages as
// soon as they are pushed, and deletes them when they have slid out. Message thread only.
class RootWindowController : private juce::ChangeListener,
                             private juce::ComponentListener,
                             private juce::AsyncUpdater
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;

        virtual void subWindowPushed (RootWindowController*, SubWindowContent*) {}

        virtual void subWindowRemoved (RootWindowController*, SubWindowContent*) {}

        virtual void rootWindowControllerDeleted (RootWindowController*) {}

        // Called as soon as a page is on the stack and has a top bar. Listeners can add buttons to the bar,
        // or a component below it.
        virtual void subWindowTopBarCreated (RootWindowController*, SubWindowContent*, TopBarPanel*) {}

        // Called when a page sends a message to the main window. The main window defines what each number
        // means.
        virtual void rootWindowMessage (RootWindowController*, int, const Tarv::BString&) {}
    };

    explicit RootWindowController (juce::Component& rootComponent);
    ~RootWindowController() override;

    void addListener (Listener* listener) { listeners.add (listener); }

    void removeListener (Listener* listener) { listeners.remove (listener); }

    // Does nothing if `content` is null or on the stack already.
    void pushSubWindow (SubWindowContent* content);

    // Creates a page with a top bar for the panel. The panel's name becomes the title, and the page gets the
    // panel's component ID.
    void pushScrollablePanel (ScrollableSubWindowContentPanel* panel);

    // Closes the top page.
    void popSubWindow();

    // Closes this page.
    void removeSubWindow (SubWindowContent* content);

    // Hides and deletes all pages at once, so that each stores what the user has typed. Call this when the
    // program ends.
    void closeAll();

    bool isEmpty() const;

    // Returns null if the stack is empty.
    SubWindowContent* getTopSubWindow() const;

    // Searches by component ID. If several pages have it, returns the lowest.
    SubWindowContent* findSubWindow (const juce::String& id) const;

    // Whether the top page or one of its children has this ID.
    bool isTopSubWindow (const juce::String& id) const;

    // Pages call these to notify the listeners.
    void topBarCreated (SubWindowContent* content, TopBarPanel* topBar);
    void sendMessage (int number, const Tarv::BString& text);

private:
    friend class SubWindowContent;

    using Pages = std::vector<juce::Component::SafePointer<SubWindowContent>>;
    struct Move;

    // Whether the page must be closed if it is hidden now. Returns false if the user doesn't see the page, or
    // if this controller hides it for an animation.
    bool closesWhenHidden (const SubWindowContent& content) const;

    bool isStacked (const juce::Component* component) const;
    void startMove (juce::Component& component, const Move& move);
    void endMoves();
    void cover (juce::Component& component);
    void uncoverRoot (const SubWindowContent& leaving);
    void noteRemoved (SubWindowContent& content);
    void cleanUp();

    void changeListenerCallback (juce::ChangeBroadcaster* animator) override;
    void handleAsyncUpdate() override;
    void componentMovedOrResized (juce::Component& component, bool wasMoved, bool wasResized) override;

    juce::Component& root;
    Pages stack;               // the top page is the last one
    Pages removing;            // closed pages, which are deleted when they have slid out
    bool isUncovering = false; // true while the root appears again
    // The component whose animation this controller starts or ends at this moment. JUCE hides or shows the
    // component when this happens.
    const juce::Component* moved = nullptr;
    Tarv::ListenerList<Listener> listeners;
};
