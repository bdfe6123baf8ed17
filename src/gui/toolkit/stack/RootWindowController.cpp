#include "gui/toolkit/stack/RootWindowController.h"

#include "gui/toolkit/stack/ScrollableSubWindowContent.h"
#include "gui/toolkit/widgets/Clicks.h"

#include <algorithm>
#include <utility>

using SlideDirection = SubWindowContent::SlideDirection;

// The parameters of an animation. If `asPicture` is set, a picture of the component is animated, and the
// component itself is hidden meanwhile.
struct RootWindowController::Move
{
    juce::Rectangle<int> bounds;
    float alpha;
    int milliseconds;
    bool asPicture;
    double startSpeed, endSpeed;
};

static juce::ComponentAnimator& getAnimator()
{
    return juce::Desktop::getInstance().getAnimator();
}

RootWindowController::RootWindowController (juce::Component& rootComponent) : root (rootComponent) {}

RootWindowController::~RootWindowController()
{
    cancelPendingUpdate();
    root.removeComponentListener (this);
    getAnimator().removeChangeListener (this);
    listeners.callNewestFirst ([this] (Listener& listener) { listener.rootWindowControllerDeleted (this); });

    for (auto* pages : { &stack, &removing })
        for (const auto& page : *pages) // the root may have deleted some of them
            if (page != nullptr)
            {
                page->rootWindowController = nullptr;
                delete page.getComponent();
            }
}

void RootWindowController::pushSubWindow (SubWindowContent* content)
{
    if (content == nullptr || isStacked (content))
        return;

    Clicks::userMoves(); // first, so that everything on the page can be clicked at once
    endMoves();
    const auto area = root.getLocalBounds();
    content->controllerAnimating = true;
    content->setBounds (area.withX (area.getWidth()));
    content->setVisible (true);
    content->setAlpha (1.0f);
    stack.emplace_back (content);
    if (content->rootWindowController != this)
    {
        content->rootWindowController = this;
        content->slideDirection = SlideDirection::right;
        content->rootWindowControllerChanged();
    }
    root.addChildComponent (content);
    root.addComponentListener (this);

    for (auto* child : juce::Array<juce::Component*> (root.getChildren()))
        if (child != content && child->isVisible() && child->getAlpha() > 0)
            cover (*child);

    getAnimator().addChangeListener (this);
    startMove (*content, { area, 1.0f, 200, false, 1.0, 0.0 });
    content->subWindowShown();
    listeners.callNewestFirst ([=, this] (Listener& listener) { listener.subWindowPushed (this, content); });
}

void RootWindowController::cover (juce::Component& component)
{
    if (auto* page = dynamic_cast<SubWindowContent*> (&component); isStacked (page))
        page->controllerAnimating = true;
    startMove (component, { component.getBounds(), 0.0f, 200, true, 1.0, 0.0 });
}

void RootWindowController::pushScrollablePanel (ScrollableSubWindowContentPanel* panel)
{
    if (panel != nullptr)
        pushSubWindow (new ScrollableSubWindowContent (panel));
}

void RootWindowController::popSubWindow()
{
    auto* leaving = getTopSubWindow();
    if (leaving == nullptr)
        return;

    Clicks::userMoves(); // first, as in pushSubWindow()
    endMoves();
    stack.pop_back();
    leaving->beingRemoved = true;

    const auto area = root.getLocalBounds();
    if (auto* uncovered = getTopSubWindow())
    {
        uncovered->setBounds (area);
        uncovered->setAlpha (0);
        uncovered->controllerAnimating = true;
        uncovered->setVisible (true);
        startMove (*uncovered, { area, 1.0f, 400, true, 0.0, 1.0 });
    }
    else
        uncoverRoot (*leaving);

    const int x = leaving->slideDirection == SlideDirection::right  ? area.getWidth()
                  : leaving->slideDirection == SlideDirection::left ? -area.getWidth()
                                                                    : 0;
    startMove (*leaving, { area.withX (x), 1.0f, 200, true, 0.0, 1.0 });
    noteRemoved (*leaving);
}

void RootWindowController::uncoverRoot (const SubWindowContent& leaving)
{
    root.removeComponentListener (this);
    root.resized();
    isUncovering = true;
    for (auto* child : juce::Array<juce::Component*> (root.getChildren()))
    {
        const bool isClosed = std::find (removing.begin(), removing.end(), child) != removing.end();
        if (child == &leaving || isClosed)
            continue;
        child->setAlpha (0);
        child->setVisible (true);
        startMove (*child, { child->getBounds(), 1.0f, 400, true, 1.0, 0.0 });
    }
}

void RootWindowController::removeSubWindow (SubWindowContent* content)
{
    if (content == getTopSubWindow())
        popSubWindow();
    else if (isStacked (content))
    {
        content->beingRemoved = true;
        std::erase (stack, content);
        root.removeChildComponent (content);
        noteRemoved (*content);
    }
}

void RootWindowController::closeAll()
{
    endMoves();
    std::erase (stack, nullptr);
    while (auto* page = getTopSubWindow())
    {
        stack.pop_back();
        page->beingRemoved = true;
        page->setVisible (false);
        noteRemoved (*page);
        std::erase (stack, nullptr);
    }
    cleanUp();
}

void RootWindowController::noteRemoved (SubWindowContent& content)
{
    removing.emplace_back (&content);
    triggerAsyncUpdate();
    listeners.callNewestFirst ([&] (Listener& listener) { listener.subWindowRemoved (this, &content); });
}

bool RootWindowController::isEmpty() const
{
    return getTopSubWindow() == nullptr;
}

SubWindowContent* RootWindowController::getTopSubWindow() const
{
    return stack.empty() ? nullptr : stack.back().getComponent();
}

bool RootWindowController::isStacked (const juce::Component* component) const
{
    return component != nullptr && std::find (stack.begin(), stack.end(), component) != stack.end();
}

SubWindowContent* RootWindowController::findSubWindow (const juce::String& id) const
{
    for (const auto& page : stack)
        if (page != nullptr && page->getComponentID() == id)
            return page;
    return nullptr;
}

bool RootWindowController::isTopSubWindow (const juce::String& id) const
{
    const auto* top = getTopSubWindow();
    return top != nullptr && (top->getComponentID() == id || top->findChildWithID (id) != nullptr);
}

void RootWindowController::topBarCreated (SubWindowContent* content, TopBarPanel* topBar)
{
    listeners.callNewestFirst ([=, this] (Listener& listener)
                               { listener.subWindowTopBarCreated (this, content, topBar); });
}

void RootWindowController::sendMessage (int number, const Tarv::BString& text)
{
    listeners.callNewestFirst ([&] (Listener& listener) { listener.rootWindowMessage (this, number, text); });
}

bool RootWindowController::closesWhenHidden (const SubWindowContent& content) const
{
    // While a page fades in, it is hidden and a picture of it is shown.
    const bool isSeen = content.isVisible() || (content.controllerAnimating && &content == getTopSubWindow());
    return isSeen && &content != moved && isStacked (&content);
}

void RootWindowController::startMove (juce::Component& component, const Move& move)
{
    // In ms. Some pages look up their contents only after they have appeared.
    constexpr int timeToFill = 300;
    Clicks::userMoves (move.milliseconds + timeToFill);
    const juce::ScopedValueSetter<const juce::Component*> hold (moved, &component);
    getAnimator().animateComponent (&component, move.bounds, move.alpha, move.milliseconds, move.asPicture,
                                    move.startSpeed, move.endSpeed);
}

// Ends all animations. Otherwise an earlier one could end later than a new one, and hide or show the wrong
// component.
void RootWindowController::endMoves()
{
    std::vector<juce::Component::SafePointer<juce::Component>> children;
    for (auto* child : root.getChildren())
        children.emplace_back (child);
    for (const auto& child : children)
        if (child != nullptr)
        {
            const juce::ScopedValueSetter<const juce::Component*> hold (moved, child);
            getAnimator().cancelAnimation (child, true);
        }
}

void RootWindowController::cleanUp()
{
    std::erase (stack, nullptr);
    for (const auto& page : Pages (stack))
        if (page != nullptr && page->controllerAnimating && ! getAnimator().isAnimating (page))
        {
            page->controllerAnimating = false;
            if (page != getTopSubWindow())
                continue;
            page->setBounds (root.getLocalBounds()); // the window may have been resized meanwhile
            page->subWindowSettled();                // this may close pages
        }

    for (const auto& page : Pages (removing))
        if (page != nullptr && ! getAnimator().isAnimating (page))
            delete page.getComponent();
    std::erase (removing, nullptr);

    const auto& children = root.getChildren();
    const bool isMoving = std::any_of (children.begin(), children.end(),
                                       [] (auto* child) { return getAnimator().isAnimating (child); });
    if (! stack.empty() || ! removing.empty() || isMoving)
        return;
    getAnimator().removeChangeListener (this);
    // Each child still has the bounds that it had when its animation began.
    if (std::exchange (isUncovering, false))
        root.resized();
}

void RootWindowController::changeListenerCallback (juce::ChangeBroadcaster*)
{
    cleanUp();
}

void RootWindowController::handleAsyncUpdate()
{
    cleanUp();
}

void RootWindowController::componentMovedOrResized (juce::Component&, bool, bool wasResized)
{
    auto* top = getTopSubWindow();
    if (wasResized && top != nullptr && ! getAnimator().isAnimating (top))
        top->setBounds (root.getLocalBounds());
}
