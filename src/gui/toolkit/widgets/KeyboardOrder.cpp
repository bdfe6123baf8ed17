#include "gui/toolkit/widgets/KeyboardOrder.h"

#include <algorithm>
#include <iterator>

bool KeyboardOrder::isStop (const juce::Component& component)
{
    const auto* field = dynamic_cast<const juce::TextEditor*> (&component);
    return component.hasFocusOutline() || (field != nullptr && ! field->isReadOnly());
}

// Returns false for components that are outside their parent until there is space for them, and for rows that
// fade away, because these ignore clicks.
static bool canBeSeen (const juce::Component& component, const juce::Component& container)
{
    auto area = component.getLocalBounds();
    for (const auto* part = &component; part != &container; part = part->getParentComponent())
    {
        const auto* parent = part->getParentComponent();
        // A container that ignores clicks may still let its children get them.
        bool isClickable = false, areChildrenClickable = false;
        part->getInterceptsMouseClicks (isClickable, areChildrenClickable);
        isClickable |= part != &component && areChildrenClickable;
        if (area.isEmpty() || parent == nullptr || ! isClickable)
            return false;
        const auto* view = parent->findParentComponentOfClass<juce::Viewport>();
        const bool isScrolled = view != nullptr && view->getViewedComponent() == part;
        area = isScrolled ? parent->getLocalBounds()
                          : (area + part->getPosition()).getIntersection (parent->getLocalBounds());
    }
    return ! area.isEmpty();
}

std::vector<juce::Component*> KeyboardOrder::getAllComponents (juce::Component* container)
{
    auto stops = KeyboardFocusTraverser::getAllComponents (container);
    std::erase_if (stops,
                   [&] (const auto* part) { return ! isStop (*part) || ! canBeSeen (*part, *container); });
    return stops;
}

// Returns the next stop after `current`, which needn't be a stop itself. Returns null after the last stop, so
// that JUCE continues at the other end.
template <typename Iterator>
static juce::Component* findStop (Iterator first, Iterator last, const juce::Component* current,
                                  const std::vector<juce::Component*>& stops)
{
    const auto isStop = [&] (const auto* part)
    { return std::find (stops.begin(), stops.end(), part) != stops.end(); };
    const auto present = std::find (first, last, current);
    const auto found = present == last ? last : std::find_if (std::next (present), last, isStop);
    return found == last ? nullptr : *found;
}

juce::Component* KeyboardOrder::getNextComponent (juce::Component* current)
{
    auto* container = current->findKeyboardFocusContainer();
    const auto all = KeyboardFocusTraverser::getAllComponents (container);
    return findStop (all.begin(), all.end(), current, getAllComponents (container));
}

juce::Component* KeyboardOrder::getPreviousComponent (juce::Component* current)
{
    auto* container = current->findKeyboardFocusContainer();
    const auto all = KeyboardFocusTraverser::getAllComponents (container);
    return findStop (all.rbegin(), all.rend(), current, getAllComponents (container));
}

bool KeyboardOrder::keyPressed (juce::Component& window, const juce::KeyPress& key)
{
    // If a component in this window has the focus, JUCE itself moves it. While a dialog box is open, the
    // focus may be in the window behind it.
    if (! key.isKeyCode (juce::KeyPress::tabKey)
        || window.isParentOf (juce::Component::getCurrentlyFocusedComponent()))
        return false;
    const auto stops = KeyboardOrder().getAllComponents (&window);
    if (stops.empty())
        return false;
    (key.getModifiers().isShiftDown() ? stops.back() : stops.front())->grabKeyboardFocus();
    return true;
}
