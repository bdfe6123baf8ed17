#pragma once

#include "foundation/BString.h"
#include "foundation/ListenerList.h"

#include <juce_gui_basics/juce_gui_basics.h>
#include <vector>

class ScrollableSubWindowContentPanel;
class SubWindowContent;
class TopBarPanel;

// The stack of pages over the main window's content, the root. A new page slides in and covers all else; when
// it leaves, what was below comes back. Pages belong to the controller from their push on, and are deleted
// when they have slid out. Message thread only.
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

        // Of a page on the stack: the place for more buttons, or something below the bar.
        virtual void subWindowTopBarCreated (RootWindowController*, SubWindowContent*, TopBarPanel*) {}

        // From a page to the main window, which knows the numbers.
        virtual void rootWindowMessage (RootWindowController*, int, const Tarv::BString&) {}
    };

    explicit RootWindowController (juce::Component& rootComponent);
    ~RootWindowController() override;

    void addListener (Listener* listener) { listeners.add (listener); }

    void removeListener (Listener* listener) { listeners.remove (listener); }

    // Does nothing for null and for a page that is on the stack.
    void pushSubWindow (SubWindowContent* content);

    // Puts the panel into a page with a top bar that shows the panel's name, and takes over its component ID.
    void pushScrollablePanel (ScrollableSubWindowContentPanel* panel);

    // Closes the top page.
    void popSubWindow();

    // Closes this one.
    void removeSubWindow (SubWindowContent* content);

    // At the end of the program: hides and deletes all pages at once, so that each stores what was typed.
    void closeAll();

    bool isEmpty() const;

    // Null on an empty stack.
    SubWindowContent* getTopSubWindow() const;

    // By component ID; the lowest when there are several.
    SubWindowContent* findSubWindow (const juce::String& id) const;

    // Whether the top page has this ID, or what lies in it.
    bool isTopSubWindow (const juce::String& id) const;

    // For pages that tell the listeners something.
    void topBarCreated (SubWindowContent* content, TopBarPanel* topBar);
    void sendMessage (int number, const Tarv::BString& text);

private:
    friend class SubWindowContent;

    using Pages = std::vector<juce::Component::SafePointer<SubWindowContent>>;
    struct Move;

    // Hiding a page that the user sees closes it, unless this controller hides it.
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
    Pages stack;                            // The top page is the last.
    Pages removing;                         // Closed, and to be deleted when they have left.
    bool isUncovering = false;              // What lies below the pages comes back.
    const juce::Component* moved = nullptr; // Its animation starts or ends, which hides or shows it.
    Tarv::ListenerList<Listener> listeners;
};
